#pragma once

#include <string>
#include <string_view>

namespace shared {

// What the user has typed or pasted into a field for a mail address: without what nobody sees, with the letters and
// signs of an input method made plain, and its domain in ASCII. Of "Anna <anna@example.org>" the address.
std::string ReadTypedAddress(std::string_view text);
std::string ReadTypedHost(std::string_view text);

}  // namespace shared
