#pragma once

#include <optional>
#include <span>
#include <string_view>

namespace shared {

// A row of the read window's menu of charsets.
struct EncodingMenuItem {
  std::string_view name, charset, text_id;
};
std::span<const EncodingMenuItem> GetEncodingMenu();

std::optional<std::string_view> GetCharsetOfEncodingMenu(std::string_view name);
std::optional<std::string_view> GetEncodingMenuOfCharset(std::string_view charset);  // letter case counts

}  // namespace shared
