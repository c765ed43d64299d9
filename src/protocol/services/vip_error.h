#pragma once

#include <cstdint>
#include <string>

#include "shared/error.h"

namespace xqp {

// The error of a question about the user's membership. kind: how its HTTP request failed.
shared::ErrorPtr HandleVipError(int32_t kind, const std::string& text);

}  // namespace xqp
