#include "install/version.h"

#include <charconv>

#include "platform/system/process.h"

namespace installer {

std::optional<Version> Version::Parse(std::string_view text) {
  Version version;
  const char *at = text.data(), *const end = at + text.size();
  for (;;) {
    uint32_t number = 0;
    const auto [next, error] = std::from_chars(at, end, number);
    if (error != std::errc()) return {};
    version.components_.push_back(number);
    if (next == end) return version;
    if (*next != '.') return {};
    at = next + 1;
  }
}

std::optional<Version> Version::OfProgram(const std::string& path) {
  return Parse(platform::GetProgramVersion(path));
}

std::strong_ordering Version::operator<=>(const Version& other) const {
  for (size_t i = 0; i < std::max(components_.size(), other.components_.size()); ++i) {
    const uint32_t mine = i < components_.size() ? components_[i] : 0;
    const uint32_t theirs = i < other.components_.size() ? other.components_[i] : 0;
    if (mine != theirs) return mine <=> theirs;
  }
  return std::strong_ordering::equal;
}

std::string ToText(const Version& version) {
  std::string text;
  for (uint32_t number : version.components()) text += (text.empty() ? "" : ".") + std::to_string(number);
  return text;
}

}  // namespace installer
