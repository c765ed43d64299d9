#pragma once

#include <string_view>

// Settings that hold the address of a web page. A server may have written them, so only http and https count.
namespace ui {

bool HasWebPageSetting(std::string_view key);
void OpenWebPageSetting(std::string_view key);  // in the user's browser

}  // namespace ui
