/*
 * Reads versions such as "1.10.2" into a list of numbers, so that they compare by value and not as
 * text.
 */
#include "shared/dotted_version.h"

#include <charconv>

namespace shared {

std::optional<DottedVersion> DottedVersion::Parse(std::string_view text) {
  DottedVersion version;
  const char* position = text.data();
  const char* const end = position + text.size();
  for (;;) {
    uint32_t part = 0;
    const auto [next, error] = std::from_chars(position, end, part);
    // Also ends here for an empty text, "1..2", a dot at the end, or a part beyond 32 bits.
    if (error != std::errc()) return std::nullopt;
    version.parts_.push_back(part);
    if (next == end) return version;
    if (*next != '.') return std::nullopt;
    position = next + 1;
  }
}

std::string DottedVersion::ToString() const {
  std::string text;
  for (const uint32_t part : parts_) text += (text.empty() ? "" : ".") + std::to_string(part);
  return text;
}

// Missing parts count as zero: "1.2" equals "1.2.0", and "1.10" is above "1.9".
std::strong_ordering DottedVersion::operator<=>(const DottedVersion& other) const {
  for (size_t i = 0; i < std::max(parts_.size(), other.parts_.size()); ++i) {
    const uint32_t mine = i < parts_.size() ? parts_[i] : 0, theirs = i < other.parts_.size() ? other.parts_[i] : 0;
    if (mine != theirs) return mine <=> theirs;
  }
  return std::strong_ordering::equal;
}

}  // namespace shared
