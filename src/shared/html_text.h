#pragma once

#include <string>
#include <string_view>

namespace shared {

// The text in UTF-8, by the charset of its mail part, else by the one it declares itself. `converted` holds it when it
// was not in UTF-8 already.
std::string_view ConvertHtmlToUtf8(std::string_view html, std::string_view charset, std::string* converted);

// What a reader sees of an HTML text in UTF-8: blocks stand in lines of their own, a tab follows each table cell.
void StripHtmlTags(std::string_view html, std::string* text);
bool HtmlHasEnoughWords(std::string_view html, int count);  // Latin ones

}  // namespace shared
