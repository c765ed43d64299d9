#pragma once

#include <string>
#include <string_view>

namespace shared {

// What of a stranger's HTML may stand in a page of ours, whose scripts can call the program.

// An address of the web, of mail or telephone, of a part of the mail itself, or "#place". Pictures may also be "data:".
bool IsSafeAddress(std::string_view address, bool picture);
// Runs nothing and names no address of ours.
bool IsSafeStyle(std::string_view css);
// A style whose addresses all have a scheme: without one they would lead into the folder of our own pages.
std::string CompleteStyleAddresses(std::string_view css);
// `name` in lower case, `value` decoded.
bool IsSafeAttribute(std::string_view name, std::string_view value);
bool LacksScheme(std::string_view name, std::string_view value);  // "//host/…": the page's would count, which is ours

}  // namespace shared
