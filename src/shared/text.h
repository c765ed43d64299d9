#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace shared {

// ASCII white space: blank, tab, line feed, vertical tab, form feed, carriage return.
bool IsAsciiSpace(char c);
std::string_view TrimAscii(std::string_view text);
// Without the ASCII white space around each piece; an empty text is one empty piece.
std::vector<std::string_view> SplitAndTrim(std::string_view text, char separator);

bool IsWhitespace(char32_t character);  // of Unicode, the no-break and the ideographic blank among them
// One blank for every run of white space, none at the ends.
void NormalizeWhitespace(std::string* text);

// 0 ideograph (U+4E00 to U+9FFF), 1 ASCII letter, 2 ASCII digit, 3 any other.
int ClassifyChar(char16_t unit);
bool IsCjkChar(char16_t unit);
bool ContainsCjk(std::string_view text);

}  // namespace shared
