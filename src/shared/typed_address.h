#pragma once

#include <string>
#include <string_view>

namespace shared {

// Without blanks and what nobody sees, with the letters and signs of an input method made plain.
std::string MakePlain(std::string_view text);

// What the user has typed or pasted into a field for a mail address: plain, and its domain in ASCII. Of
// "Anna <anna@example.org>" the address.
std::string ReadTypedAddress(std::string_view text);
std::string ReadTypedHost(std::string_view text);

}  // namespace shared
