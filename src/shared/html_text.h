#pragma once

#include <string>
#include <string_view>

namespace shared {

class GumboParser;

// What a reader sees of an HTML text: blocks end with a line feed, table cells with a tab.
void StripHtmlTags(std::string_view html, std::string* text);
void WalkHtmlText(const GumboParser& parser, std::string* text);

}  // namespace shared
