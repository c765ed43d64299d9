#pragma once

#include <string>
#include <string_view>

namespace shared {

std::string Quote(
    std::string_view text);  // as headers of mail and HTTP take it: in "…", with \ before " and \ of its own

}  // namespace shared
