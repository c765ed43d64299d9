#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <string_view>

namespace shared {

// Reads single entries of a zip archive in memory, which has to stay. Any thread, once it is open.
class ZipReader {
 public:
  bool Open(std::string_view data);  // false: no archive, or a damaged one
  bool Has(std::string_view name) const { return entries_.contains(name); }
  // None: missing, damaged, of a packing that we don't write, or longer than `limit`.
  std::optional<std::string> Read(std::string_view name, int64_t limit) const;

 private:
  struct Entry {
    uint32_t method = 0, packed_size = 0, size = 0, offset = 0;
  };
  std::string_view data_;
  std::map<std::string, Entry, std::less<>> entries_;
  std::map<std::string, const Entry*, std::less<>> by_lower_name_;
};

}  // namespace shared
