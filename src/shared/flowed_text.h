#pragma once

#include <string>
#include <string_view>

namespace shared {

// Some programs break the lines of a plain text for old terminals, and mark those that go on by a blank at their end
// (RFC 3676). Joins them again; line breaks become "\n". delete_blank: that blank is no part of the text.
std::string JoinFlowedLines(std::string_view text, bool delete_blank);

}  // namespace shared
