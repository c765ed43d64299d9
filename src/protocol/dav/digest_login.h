#pragma once

#include <string>
#include <vector>

#include "platform/http/fetcher.h"

// The login that a server gets: the password itself, or a proof of it (RFC 7616), as the server asks. Whoever wants the
// proof never gets the password in the clear. What a server wants is remembered for its next requests. Any thread.
namespace webdav {

// What the header "Authorization" says to this address. "": nothing, until its server has asked.
std::string MakeAuthorization(const std::string& url, platform::http::Method method, const std::string& user,
                              const std::string& password);

// A refusal with 401: what "Authorization" said, and its headers "WWW-Authenticate". True: the same request, made anew,
// will say something else.
bool TakeChallenges(const std::string& url, const std::string& said, const std::vector<std::string>& challenges);

// The server answered a request without a login and asked for none; some then show only what is public. True: made
// anew, the request will have one.
bool TakeSilence(const std::string& url);

}  // namespace webdav
