#pragma once

#include <string>
#include <string_view>

namespace shared {

// A stranger's text without the signs that have no width or turn the text round. Control characters and letters that
// are blank become blanks.
std::string KeepVisible(std::string_view text);
// The same of a name, a subject or a title. "": nothing of it can be seen.
std::string KeepVisibleLine(std::string_view text);

// Whoever writes a name chooses it: "boss@example.org" <thief@evil.example> must not look like the boss.
bool NamesOtherAddress(std::string_view name, std::string_view address);

}  // namespace shared
