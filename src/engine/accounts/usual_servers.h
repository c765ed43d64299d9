#pragma once

#include <functional>
#include <string>
#include <vector>

#include "engine/accounts/account_config_detect_flow.h"
#include "entity/published_server_config.h"

namespace qx {

// Where the servers of a domain usually are, the likeliest first: under names of its own, or the host that takes its
// mails when that is one of them. All of them encrypted.
std::vector<DetectInfo> GetUsualServers(const std::string& domain, const std::vector<std::string>& exchangers);

// Connects to them at once, without a login and through the user's proxy, to those of POP3 only when none of IMAP
// works. The answer has the first that works for IMAP, else for POP3, and for SMTP. Null: one of the two is missing. UI
// thread.
void FindReachableServers(const std::vector<DetectInfo>& servers,
                          std::function<void(const ServerConfig* found)> callback);

}  // namespace qx
