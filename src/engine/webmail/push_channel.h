#pragma once

#include <memory>

#include "model/settings/services.h"

namespace qx {

// The push service of the maker, and the webmail server's calls, which need a login as it does.
std::unique_ptr<PushChannel> MakePushChannel();

}  // namespace qx
