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

// The lines as version 3.0 has them, whatever the card's: telephones write 2.1, many servers have 4.0. Those of a card
// of version 3.0 stay as they are. charset: of a file whose bytes are not UTF-8.
std::vector<std::string> ReadCardLines(std::string_view text, const std::string& charset = {});

bool IsBlank(std::string_view value);  // in all of its components
std::string Unescape(std::string_view text);
std::string Escape(std::string_view text);
// Colons were once escaped in UIDs, and some servers have doubled the backslash.
std::string ReadUid(std::string_view text);

}  // namespace vcard
