#include "shared/visible_text.h"

#include "shared/utf8.h"

namespace shared {

std::string KeepVisible(std::string_view text) {
  std::string visible;
  for (size_t i = 0; i < text.size();) {
    const char32_t c = NextCharacter(text, &i);
    if (c == 0x200B || c == 0xFEFF || (c >= 0x202A && c <= 0x202E) || (c >= 0x2060 && c <= 0x2069)) continue;
    AppendCharacter(c < 0x20 || (c >= 0x7F && c < 0xA0) ? U' ' : c, &visible);
  }
  return visible;
}

}  // namespace shared
