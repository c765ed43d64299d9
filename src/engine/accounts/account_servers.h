#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <vector>

#include "engine/accounts/account_config_detect_flow.h"
#include "shared/error.h"

namespace qx {

// The servers of an account, the receiving one first, to be tried with this password; "": with those that they have.
std::vector<DetectInfo> GetAccountServers(const entity::AccountConfig& config, const std::string& password = {});

// The part of it below that is done on QX_DB.
bool WriteAccountServers(int64_t account, const entity::AccountConfig& config);

// Gives an IMAP or POP3 account the servers of `config`; records that are null stay, and so does all else that belongs
// to the account. Ends the connections to the old servers, and tells whether the login works. UI thread; who drops the
// callback leaves the rest as it is.
void StoreAccountServers(int64_t account, const entity::AccountConfig& config, bool verified,
                         std::function<void(const shared::ErrorPtr& error)> callback);

}  // namespace qx
