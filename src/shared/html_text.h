#pragma once

#include <string>
#include <string_view>

namespace shared {

// ConvertCharsetToUtf8 without a copy of what is UTF-8 already; `converted` holds any other.
std::string_view ConvertHtmlToUtf8(std::string_view html, std::string_view charset, std::string* converted);

// What a reader sees of an HTML text in UTF-8: blocks stand in lines of their own, a tab follows each table cell.
void StripHtmlTags(std::string_view html, std::string* text);
// The plain form that goes with a mail, for people who read it: with the addresses of links, the numbers of lists and
// the rows of tables.
std::string MakePlainText(std::string_view html);

}  // namespace shared
