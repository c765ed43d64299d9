#pragma once

#include <source_location>
#include <string>

namespace platform {

// What comments say as facts, where a breach would cost a day to find. It ends the process with its reason and, in a
// build with sanitizers, the way there. That is for the tests, whose builds check the standard library, too; the client
// has nothing of it:
//   if (platform::kChecked && running) platform::EndBroken("Started twice");
#ifdef _GLIBCXX_ASSERTIONS
inline constexpr bool kChecked = true;
#else
inline constexpr bool kChecked = false;
#endif
[[noreturn]] void EndBroken(const std::string& reason, std::source_location from = std::source_location::current());

std::string GetThreadName();  // of the calling one

}  // namespace platform
