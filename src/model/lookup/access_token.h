#pragma once

#include <cstdint>
#include <functional>
#include <string>

#include "entity/account.h"

namespace qx {

bool UsesAccessToken(const entity::AccountConfig& config);  // in place of a password
// The token that opens an account's mails, and also its contacts and calendars. It may have to come from the network.
// "": there is none; refused: and none before the user has logged in again. UI thread; the answer comes in a task of
// its own.
void GetAccessToken(const entity::AccountConfig& config,
                    std::function<void(const std::string& token, bool refused)> callback);

}  // namespace qx
