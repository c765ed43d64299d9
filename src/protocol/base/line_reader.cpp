#include "protocol/base/line_reader.h"

#include <algorithm>

namespace mail {

bool LineReader::ReadLine(std::string* line) {
  constexpr size_t kLongest = 64 * 1024;
  line->clear();
  for (;;) {
    const std::string_view here = bytes_.Look();
    if (here.empty()) return false;
    const size_t end = here.find('\n');
    line->append(here.substr(0, end));
    if (line->size() > kLongest) return false;
    bytes_.Skip(std::min(end, here.size() - 1) + 1);
    if (end == here.npos) continue;
    if (line->ends_with('\r')) line->pop_back();
    return true;
  }
}

bool LineReader::ReadData(const std::function<bool(std::string_view piece)>& sink) {
  for (;;) {  // each turn begins where a line begins
    if (bytes_.LookAtByte() == '.') {
      bytes_.Skip(1);
      const bool returned = bytes_.LookAtByte() == '\r';
      if (returned) bytes_.Skip(1);
      if (bytes_.LookAtByte() == '\n') {
        bytes_.Skip(1);
        return true;
      }
      if (returned && !sink("\r")) return false;
    }
    // Everything up to the next line that begins with a dot.
    for (bool line_ended = false; !line_ended;) {
      const std::string_view here = bytes_.Look();
      if (here.empty()) return false;
      const size_t dot = here.find("\n.");
      const size_t size = dot == here.npos ? here.size() : dot + 1;
      line_ended = here[size - 1] == '\n';
      if (!sink(here.substr(0, size))) return false;
      bytes_.Skip(size);
    }
  }
}

}  // namespace mail
