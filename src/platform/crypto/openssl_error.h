#pragma once

#include <string_view>

namespace platform::crypto {

// Logs why the last call failed, and forgets it: TLS connections of this thread look at the same queue. Inside
// `platform` only.
void LogOpensslError(std::string_view what);

}  // namespace platform::crypto
