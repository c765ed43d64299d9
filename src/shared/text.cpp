/*
 * Trims, splits and classifies text. The ASCII functions work on bytes and return views, while
 * those for Unicode walk through UTF-8 with NextCharacter.
 */
#include "shared/text.h"

#include "shared/utf8.h"

namespace shared {

bool IsAsciiSpace(char c) {
  return c == ' ' || (c >= '\t' && c <= '\r');
}

std::string_view TrimAscii(std::string_view text) {
  while (!text.empty() && IsAsciiSpace(text.front())) text.remove_prefix(1);
  while (!text.empty() && IsAsciiSpace(text.back())) text.remove_suffix(1);
  return text;
}

// The pieces point into the caller's text, which must outlive them. "a, b," gives "a", "b" and "",
// as a separator at the end opens one more piece.
std::vector<std::string_view> SplitAndTrim(std::string_view text, char separator) {
  std::vector<std::string_view> pieces;
  for (;;) {
    const size_t end = text.find(separator);
    pieces.push_back(TrimAscii(text.substr(0, end)));
    if (end == std::string_view::npos) return pieces;
    text.remove_prefix(end + 1);
  }
}

bool IsWhitespace(char32_t character) {
  return character == ' ' || (character >= 9 && character <= 13) || character == 0x85 || character == 0xA0 ||
         character == 0x1680 || (character >= 0x2000 && character <= 0x200A) || character == 0x2028 ||
         character == 0x2029 || character == 0x202F || character == 0x205F || character == 0x3000;
}

void NormalizeWhitespace(std::string* text) {
  std::string result;
  result.reserve(text->size());
  bool blank = false;  // waits for a character to stand before
  for (size_t i = 0; i < text->size();) {
    const size_t start = i;
    if (IsWhitespace(NextCharacter(*text, &i))) {
      blank = true;
      continue;
    }
    // Written only once another character follows, so blanks at the end are dropped, and those at
    // the start find an empty result: "  a \n b " becomes "a b".
    if (blank && !result.empty()) result += ' ';
    blank = false;
    // Copies the bytes of the character as they stand, however many NextCharacter has passed.
    result.append(*text, start, i - start);
  }
  *text = std::move(result);
}

int ClassifyChar(char16_t unit) {
  if (unit >= 0x4E00 && unit <= 0x9FFF) return 0;
  if ((unit >= 'A' && unit <= 'Z') || (unit >= 'a' && unit <= 'z')) return 1;
  if (unit >= '0' && unit <= '9') return 2;
  return 3;
}

bool IsCjkChar(char16_t unit) {
  return ClassifyChar(unit) == 0;
}

bool ContainsCjk(std::string_view text) {
  for (size_t i = 0; i < text.size();) {
    const char32_t character = NextCharacter(text, &i);
    // Without the first test the cast would cut U+14E00 down to 0x4E00 and take it for an
    // ideograph.
    if (character <= 0xFFFF && IsCjkChar(static_cast<char16_t>(character))) return true;
  }
  return false;
}

}  // namespace shared
