/*
 * Converts colours between text with alpha last and numbers with alpha first, by rotating them one
 * byte: "#112233FF" is read as 0x112233FF and becomes 0xFF112233.
 */
#include "shared/color_text.h"

#include <bit>
#include <charconv>
#include <cstdio>

namespace shared {

bool ParseColor(std::string_view text, uint32_t* argb) {
  const size_t begin = text.find_first_not_of("# \t");
  if (begin == text.npos) return false;
  text = text.substr(begin, text.find_last_not_of("# \t") + 1 - begin);
  uint32_t value = 0;
  const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), value, 16);
  // Digits must reach the end of the trimmed text, so "12G" fails and leaves `argb` untouched.
  if (error != std::errc() || end != text.data() + text.size()) return false;
  *argb = text.size() == 6 ? 0xFF000000 | value : std::rotr(value, 8);
  return true;
}

std::string FormatColor(uint32_t argb) {
  char text[16];
  snprintf(text, sizeof text, "#%08X", std::rotl(argb, 8));
  return text;
}

}  // namespace shared
