#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace shared {

// The parser's time and memory grow with nesting depth times tags, with unclosed formatting times blocks, and with the
// square of a tag's attributes: a mail of 1 MB could hold it for minutes. None: this text takes it no more than a
// moment, as all do that programs and people write. Else the same text with blanks in place of what would be too much
// of it, so that every position stays: elements inside 2,000 others, attributes after the hundredth, formatting that
// would be repeated too often.
std::optional<std::string> LimitMarkup(std::string_view html);

}  // namespace shared
