#pragma once

#include <compare>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace installer {

// "1.0.0.27". Missing numbers count as 0.
class Version {
 public:
  static std::optional<Version> Parse(std::string_view text);  // none: anything but numbers of 32 bits and dots
  static std::optional<Version> OfProgram(const std::string& path);

  const std::vector<uint32_t>& components() const { return components_; }
  std::strong_ordering operator<=>(const Version& other) const;
  bool operator==(const Version& other) const { return (*this <=> other) == 0; }

 private:
  std::vector<uint32_t> components_;
};

std::string ToText(const Version& version);

}  // namespace installer
