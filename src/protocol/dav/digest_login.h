#pragma once

#include <string>
#include <vector>

#include "platform/http/fetcher.h"

// Logins to servers that do not take the password itself (RFC 7616). What such a server wants is remembered for its
// next requests. Any thread.
namespace webdav {

// What the header "Authorization" says to this address: the password, until its server has asked otherwise.
std::string MakeAuthorization(const std::string& url, platform::http::Method method, const std::string& user,
                              const std::string& password);

// The headers "WWW-Authenticate" of a refusal. True: the same request, made anew, will say something else.
bool TakeChallenges(const std::string& url, const std::vector<std::string>& challenges);

}  // namespace webdav
