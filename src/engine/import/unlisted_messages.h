#pragma once

#include <string_view>
#include <vector>

namespace migration {

// Messages that lie one behind the other, as pieces of `text`; none when it does not begin with one. Only their headers
// tell where each begins.
std::vector<std::string_view> SplitMessages(std::string_view text);

}  // namespace migration
