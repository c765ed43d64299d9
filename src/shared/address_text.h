#pragma once

#include <string>
#include <string_view>

namespace shared {

// False, and both untouched: the whole text is no valid address. The domain comes in ASCII.
bool SplitMailAddress(std::string_view address, std::string* user, std::string* domain);
// With the domain in ASCII, as every server takes it; unchanged when it has none.
std::string ToAsciiAddress(const std::string& address);
std::string GetMailUser(std::string_view address);  // "" for an invalid address
std::string GetMailDomain(std::string_view address);
bool IsMailUser(std::string_view text);  // may stand before the "@" at every server: in ASCII

std::string MakeFakeMailAddress();  // for records that need some address
std::string GenerateMessageId(std::string_view sender);

}  // namespace shared
