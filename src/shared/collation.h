#pragma once

#include <string_view>

namespace shared {

// -1, 0 or 1: the order in which a Chinese reader expects names, Chinese ones by their pinyin.
int CompareChinese(std::string_view a, std::string_view b);
// How often the words stand in the text, whatever the letter case, the accents, the width and the white space: "Straße"
// is "STRASSE". The read page counts in the same way (common/find_text.ts).
int CountWords(std::string_view text, std::string_view words);

}  // namespace shared
