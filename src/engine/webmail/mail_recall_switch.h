#pragma once

#include <cstdint>
#include <functional>

#include "shared/error.h"

namespace qx {

// The server takes no mail back before the account allows it. Turns that on where it is off; the callback, which may be
// empty, gets whether it is on in the end. UI thread.
using OpenMailRecallSwitchCallback = std::function<void(const shared::ErrorPtr& error, bool enabled)>;
void OpenMailRecallSwitch(int64_t account, const OpenMailRecallSwitchCallback& callback);

}  // namespace qx
