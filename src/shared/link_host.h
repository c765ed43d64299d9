#pragma once

#include <string>
#include <string_view>

namespace shared {

// Where a link opens, when its text is the address of somewhere else: the host, as it may be shown to the user. "" for
// all other links. Hosts of which one lies below the other belong together, so newsletters may count clicks.
std::string FindHiddenHost(std::string_view link_text, std::string_view url);

}  // namespace shared
