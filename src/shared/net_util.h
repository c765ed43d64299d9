#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <string_view>

namespace shared {

// Tells a missing network from a server that fails: it is down when neither of two well-known names can be looked up.
// Answers once, on the calling thread, which has a loop; "not down" when the look-ups hang.
void IsNetDisconnection(std::function<void(bool down)> done);

struct NetProbe {
  std::function<bool(const std::string& host)> look_up;  // on the worker pool
  int64_t patience_ms = 30'000;
};
void SetNetProbeForTests(NetProbe probe);  // before anybody asks

// To show a host: its "xn--" labels in Unicode, except those that could be taken for another name.
std::string IdnToUnicode(std::string_view host);

// Whether `host` is the domain itself, or below it.
bool IsHostOf(std::string_view host, std::string_view domain);

// Whether who asked for `path` and came to `url` would have come there with any other: websites that have moved, or
// have a folder for each language, lead everybody on so. It says nothing of what is there.
bool KeepsPath(const std::string& url, std::string_view path);

}  // namespace shared
