#pragma once

#include <cstdint>
#include <string>
#include <string_view>

namespace shared {

// The character at `*position`, which moves behind it. Broken bytes give U+FFFD, one for each longest broken piece.
char32_t NextCharacter(std::string_view text, size_t* position);
void AppendCharacter(char32_t character, std::string* text);

bool IsUtf8(std::string_view text);
std::string ToValidUtf8(std::string_view text);  // broken pieces become U+FFFD

// Limits, cuts and highlights count UTF-16 units: characters above U+FFFF are two.
int Utf16Length(std::string_view text);
// The byte at which unit `units` begins; the text's end when it is shorter. Never inside a character.
size_t Utf16Offset(std::string_view text, int units);
std::string_view Utf16Prefix(std::string_view text, int units);

}  // namespace shared
