#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace shared {

// Reads single entries of a zip archive in memory, which has to stay. Any thread, once it is open.
class ZipReader {
 public:
  bool Open(std::string_view data);       // false: no archive, or a damaged one
  bool Has(std::string_view name) const;  // in this letter case
  // None: missing, damaged, of a packing that we don't write, or longer than `limit`.
  std::optional<std::string> Read(std::string_view name, int64_t limit) const;

 private:
  struct Entry {
    std::string_view name;
    uint32_t method = 0, packed_size = 0, size = 0, offset = 0;
  };
  const Entry* Find(std::string_view name) const;  // in another letter case when there is none in this; or null

  std::string_view data_;
  std::vector<Entry> entries_;  // by name in any letter case; the client keeps over a thousand
};

}  // namespace shared
