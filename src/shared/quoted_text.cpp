/*
 * Wraps a text in double quotes, so that say "hi" becomes "say \"hi\"".
 */
#include "shared/quoted_text.h"

namespace shared {

std::string Quote(std::string_view text) {
  std::string quoted = "\"";
  for (const char c : text) {
    if (c == '"' || c == '\\') quoted += '\\';
    quoted += c;
  }
  return quoted + '"';
}

}  // namespace shared
