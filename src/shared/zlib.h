#pragma once

#include <cstdint>
#include <string>
#include <string_view>

// Streams have the zlib header and checksum. On failure the output is empty.
namespace shared::zlib {

bool CompressString(std::string_view input, std::string* output);  // level 1
// The output begins with `initial` bytes of room and grows by `step`. False also when the result would exceed `limit`:
// a small stream may unpack to gigabytes.
bool Uncompress(std::string_view input, size_t initial, size_t step, std::string* output, size_t limit = SIZE_MAX);
bool UncompressString(std::string_view input, std::string* output, size_t limit = SIZE_MAX);

bool GzipFile(const std::string& source, const std::string& target);

}  // namespace shared::zlib
