#pragma once

#include <string>
#include <string_view>

namespace shared {

// As it is shown, without "Re:", "Fwd:" and their kin.
std::string StripSubject(std::string_view subject);
// What the subjects of a conversation have in common, whatever programs and mailing lists put before it. "": nothing.
std::string GetTopic(std::string_view subject);

}  // namespace shared
