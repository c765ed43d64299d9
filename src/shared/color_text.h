#pragma once

#include <cstdint>
#include <string>
#include <string_view>

namespace shared {

// Colours of calendars as their servers write them, "#RRGGBBAA", and as 32-bit ARGB. Without alpha they are opaque.
bool ParseColor(std::string_view text, uint32_t* argb);
std::string FormatColor(uint32_t argb);

}  // namespace shared
