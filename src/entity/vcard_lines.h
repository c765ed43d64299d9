#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "entity/contact.h"

// The lines of a card.
namespace vcard {

std::vector<std::string> SplitLines(std::string_view text);  // unfolded; none for an empty text
void AppendLine(std::string_view line, std::string* text);   // folded
entity::ContactDetailItem ParseLine(std::string_view line);  // the name in capitals, the value as it stands there

bool IsBlank(std::string_view value);  // in all of its components
std::string Unescape(std::string_view text);
std::string Escape(std::string_view text);

}  // namespace vcard
