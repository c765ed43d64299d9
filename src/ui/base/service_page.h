#pragma once

#include <string>
#include <string_view>

namespace ui {

// Pages of the maker's, by their name below "pages" in services.json. One without an address is not offered.
bool HasServicePage(std::string_view name);
void OpenServicePage(std::string_view name);  // in the user's browser

// An address that a server has named: only http and https count.
bool IsWebPage(std::string_view address);
void OpenWebPage(const std::string& address);

}  // namespace ui
