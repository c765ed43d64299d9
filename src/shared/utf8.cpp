/*
 * Decodes, checks and writes UTF-8 and measures it in UTF-16 units. NextCharacter is the one full
 * decoder: the check, the repair and the counting functions step through a text with it, so they
 * agree on where characters and broken pieces end. AppendCharacter is its counterpart for output.
 */
#include "shared/utf8.h"

#include <cstring>

namespace shared {

// `*position` must be below the text's size, as the first byte is read without a check. Each call
// moves it by at least one byte, so the loops built on it come to an end.
char32_t NextCharacter(std::string_view text, size_t* position) {
  const size_t start = (*position)++;
  const auto lead = static_cast<uint8_t>(text[start]);
  if (lead < 0x80) return lead;
  // The second byte's range keeps out overlong forms, surrogates and what lies above U+10FFFF.
  int more;
  char32_t character;
  uint8_t low = 0x80, high = 0xBF;
  if (lead >= 0xC2 && lead <= 0xDF) {
    more = 1, character = lead & 0x1F;
  } else if (lead >= 0xE0 && lead <= 0xEF) {
    more = 2, character = lead & 0x0F;
    if (lead == 0xE0) low = 0xA0;
    if (lead == 0xED) high = 0x9F;
  } else if (lead >= 0xF0 && lead <= 0xF4) {
    more = 3, character = lead & 0x07;
    if (lead == 0xF0) low = 0x90;
    if (lead == 0xF4) high = 0x8F;
  } else {
    return 0xFFFD;
  }
  // A byte that does not fit is not consumed and is read next as a lead: E4 41 gives U+FFFD, then
  // "A".
  for (; more > 0; --more, ++*position) {
    if (*position >= text.size()) return 0xFFFD;
    const auto next = static_cast<uint8_t>(text[*position]);
    if (next < low || next > high) return 0xFFFD;
    // Each further byte adds six bits: E4 BD A0 gives 0x4, 0x13D, then 0x4F60.
    character = character << 6 | (next & 0x3F);
    // Only the second byte has a narrowed range; those behind it may be anything from 0x80 to
    // 0xBF.
    low = 0x80, high = 0xBF;
  }
  return character;
}

void AppendCharacter(char32_t character, std::string* text) {
  if (character < 0x80) {
    *text += static_cast<char>(character);
    return;
  }
  if (character < 0x800) {
    *text += static_cast<char>(0xC0 | character >> 6);
  } else {
    // This has to come before the choice of length: the replacement needs three bytes, while a
    // value that is too large would take the branch for four.
    if (character > 0x10FFFF || (character >= 0xD800 && character < 0xE000)) character = 0xFFFD;
    if (character < 0x10000) {
      *text += static_cast<char>(0xE0 | character >> 12);
    } else {
      *text += static_cast<char>(0xF0 | character >> 18);
      *text += static_cast<char>(0x80 | (character >> 12 & 0x3F));
    }
    *text += static_cast<char>(0x80 | (character >> 6 & 0x3F));
  }
  *text += static_cast<char>(0x80 | (character & 0x3F));
}

bool IsUtf8(std::string_view text) {
  for (size_t i = 0; i < text.size();) {
    // Most texts are mostly ASCII.
    if (uint64_t eight; i + sizeof eight <= text.size()) {
      // Copied because the text need not be aligned for a 64-bit read. The mask then tests the top
      // bit of all eight bytes at once.
      std::memcpy(&eight, text.data() + i, sizeof eight);
      if ((eight & 0x8080808080808080) == 0) {
        i += sizeof eight;
        continue;
      }
    }
    // The rest is mostly Chinese.
    if (const auto* bytes = reinterpret_cast<const uint8_t*>(text.data()) + i;
        i + 3 <= text.size() && bytes[0] >= 0xE1 && bytes[0] <= 0xEC && bytes[1] >> 6 == 2 && bytes[2] >> 6 == 2) {
      // None of these leads narrows its second byte, so two continuation bytes are enough. E0 and
      // ED do, and are left to NextCharacter.
      i += 3;
      continue;
    }
    const size_t start = i;
    // U+FFFD itself is three good bytes.
    if (NextCharacter(text, &i) == 0xFFFD && text.substr(start, i - start) != "\xEF\xBF\xBD") return false;
  }
  return true;
}

std::string ToValidUtf8(std::string_view text) {
  if (IsUtf8(text)) return std::string(text);
  std::string result;
  // Some room for growth: a single broken byte becomes the three bytes of U+FFFD.
  result.reserve(text.size() + 16);
  for (size_t i = 0; i < text.size();) AppendCharacter(NextCharacter(text, &i), &result);
  return result;
}

int Utf16Length(std::string_view text) {
  int units = 0;
  for (size_t i = 0; i < text.size();) units += NextCharacter(text, &i) > 0xFFFF ? 2 : 1;
  return units;
}

size_t Utf16Offset(std::string_view text, int units) {
  size_t position = 0;
  while (units > 0 && position < text.size()) {
    size_t next = position;
    units -= NextCharacter(text, &next) > 0xFFFF ? 2 : 1;
    // The limit falls between the two units of a character, which then stays out: an emoji with
    // `units` 1 leaves 1 - 2 = -1, and the offset is 0.
    if (units < 0) break;
    position = next;
  }
  return position;
}

std::string_view Utf16Prefix(std::string_view text, int units) {
  return text.substr(0, Utf16Offset(text, units));
}

}  // namespace shared
