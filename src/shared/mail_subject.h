#pragma once

#include <string>
#include <string_view>

namespace shared {

// As it is shown, without "Re:", "Fwd:" and their kin.
std::string StripSubject(std::string_view subject);
// What the subjects of a conversation have in common: also without what mailing lists and programs in other languages
// put before them. "": it has none.
std::string GetTopic(std::string_view subject);

}  // namespace shared
