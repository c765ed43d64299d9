#pragma once

#include <span>
#include <string_view>

namespace qx {

// The counters that every day's record has, and that begin each day at 0.
std::span<const std::string_view> GetCounterKeys();

}  // namespace qx
