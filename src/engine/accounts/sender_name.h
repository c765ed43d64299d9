#pragma once

#include <cstdint>
#include <functional>
#include <string>

namespace qx {

// The name that the user wants beside one of the account's sender addresses. `done` tells whether it was stored; it
// shows at once. UI thread.
void SaveSenderName(int64_t account, const std::string& name, const std::string& address,
                    std::function<void(bool stored)> done);

}  // namespace qx
