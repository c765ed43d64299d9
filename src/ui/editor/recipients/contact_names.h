#pragma once

#include <string>

namespace ui {

// The name of the mail group with that address, else that of the address book, else `fallback`, else the address. An
// empty address has the name `fallback`.
std::string GetContactDisplayName(const std::string& address, const std::string& fallback);

}  // namespace ui
