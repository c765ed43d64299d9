/*
 * Undoes the line breaks of flowed text in one pass, carrying from line to line whether the last
 * one goes on and how deep it was quoted.
 */
#include "shared/flowed_text.h"

#include <algorithm>

namespace shared {

std::string JoinFlowedLines(std::string_view text, bool delete_blank) {
  std::string joined;
  joined.reserve(text.size());
  size_t open_depth = 0;  // of quotes, where the line before goes on
  bool goes_on = false;
  while (!text.empty()) {
    const size_t end = std::min(text.find('\n'), text.size());
    std::string_view line = text.substr(0, end);
    const bool is_last = end == text.size();
    text.remove_prefix(is_last ? end : end + 1);
    if (line.ends_with('\r')) line.remove_suffix(1);

    const size_t depth = std::min(line.find_first_not_of('>'), line.size());
    std::string_view words = line.substr(depth);
    if (words.starts_with(' ')) words.remove_prefix(1);  // put there to protect what follows
    // The signature mark ends in a blank too, but neither joins nor goes on.
    const bool is_signature = words == "-- ";
    // Only lines of equal depth join: "> a " and "> b" become "> a b".
    const bool joins = goes_on && depth == open_depth && !is_signature;
    // The line before expected more and wrote no break, so it is made up for here.
    if (goes_on && !joins) joined += '\n';
    if (!joins && depth > 0) joined.append(line.substr(0, depth)) += ' ';
    goes_on = words.ends_with(' ') && !is_signature;
    open_depth = depth;
    if (goes_on && delete_blank) words.remove_suffix(1);
    joined += words;
    if (!goes_on && !is_last) joined += '\n';
  }
  return joined;
}

}  // namespace shared
