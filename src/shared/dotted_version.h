#pragma once

#include <compare>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace shared {

// A version of a program or a system: "1.0.0.12".
class DottedVersion {
 public:
  static std::optional<DottedVersion> Parse(std::string_view text);  // none: something else than numbers and dots

  std::string ToString() const;  // without leading zeros
  const std::vector<uint32_t>& parts() const { return parts_; }

  // Missing parts at the end count as 0: "1.2" equals "1.2.0".
  std::strong_ordering operator<=>(const DottedVersion& other) const;
  bool operator==(const DottedVersion& other) const { return (*this <=> other) == 0; }

 private:
  std::vector<uint32_t> parts_;
};

}  // namespace shared
