#pragma once

#include <string_view>

namespace shared {

// -1, 0 or 1: the order in which a Chinese reader expects names, Chinese ones by their pinyin.
int CompareChinese(std::string_view a, std::string_view b);
// As finding does it: "straße" holds "STRASSE".
bool ContainsInAnyCase(std::string_view text, std::string_view words);

}  // namespace shared
