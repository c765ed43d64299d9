#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <type_traits>
#include <variant>
#include <vector>

#include "ui/framework/geometry.h"

namespace ui {

// Without blanks and control characters up to code 29 at both ends.
std::string_view Trim(std::string_view text);

int ReplaceAll(std::string_view from, std::string_view to, std::string* text);  // how many; scans no text twice
std::vector<std::string> SplitString(std::string_view text, std::string_view delimiters);  // without empty pieces

using FormatArgument = std::variant<int64_t, uint64_t, double, std::string_view>;
std::string FormatArguments(std::string_view format, const std::vector<FormatArgument>& arguments);

// Fills the places of a text such as "%d of %s", which may come from the language table. An argument is written as what
// it is, whatever its place says; a place without an argument stays as it stands.
template <class... Arguments>
std::string FormatString(std::string_view format, const Arguments&... arguments) {
  const auto wrap = []<class T>(const T& value) -> FormatArgument {
    if constexpr (std::is_floating_point_v<T>) {
      return static_cast<double>(value);
    } else if constexpr (std::is_unsigned_v<T>) {
      return static_cast<uint64_t>(value);
    } else if constexpr (std::is_integral_v<T> || std::is_enum_v<T>) {
      return static_cast<int64_t>(value);
    } else {
      return std::string_view(value);
    }
  };
  return FormatArguments(format, {wrap(arguments)...});
}

// Values of skin attributes: decimal numbers, one separator character behind each. What is missing reads as 0.
int ReadInt(std::string_view value);
int ReadPixels(std::string_view value);  // this and the next: lengths that the layout can add up
Point ReadPoint(std::string_view value);
Size ReadSize(std::string_view value);
Rect ReadRect(std::string_view value);
inline bool ReadBool(std::string_view value) {
  return value == "true";
}

}  // namespace ui
