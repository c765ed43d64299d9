#pragma once

#include <string>
#include <vector>

#include "entity/account.h"

namespace entity {

// By which the server that sends knows the user, where that is an address; else the account's own. Who writes to it
// means the same person, but mails go out by AccountConfig::GetSenderAddress.
std::string GetLoginAddress(const AccountConfig& account);

// By which others know the user of the account: its own address first, then its aliases and that of the login.
std::vector<std::string> GetOwnAddresses(const AccountConfig& account);

}  // namespace entity
