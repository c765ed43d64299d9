#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

namespace mime {

// What a TNEF stream (winmail.dat) holds. Views point into the stream.
struct TNEFContent {
  struct File {
    std::string_view data;
    std::string title, long_name, type, content_id;  // UTF-8
  };
  std::string plain, html;      // bytes, whose charset is not told
  std::string_view packed_rtf;  // for DecompressRTF
  std::vector<File> files;
};

inline constexpr size_t kMostPackedFiles = 1000;  // each is a few bytes here, and a file and a row elsewhere

// False: this is no TNEF stream, its end is missing, or it holds more files than that.
bool ReadTNEF(std::string_view stream, TNEFContent* content);

}  // namespace mime
