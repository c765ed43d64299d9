/*
 * Finds the entries of a zip archive that lies in memory and unpacks them one at a time. Opening
 * walks the directory near the archive's end once and keeps a sorted index, whose names are views
 * into the caller's bytes. A lookup searches that index by halves; reading then goes from the
 * index entry to the local header and the content behind it.
 */
#include "shared/zip_reader.h"

#include <zlib.h>

#include <algorithm>

#include "platform/base/ascii.h"

namespace shared {
namespace {

constexpr size_t kEndSize = 22, kDirectorySize = 46, kLocalSize = 30, kLongestComment = 65535;
constexpr uint32_t kStored = 0, kDeflated = 8;

// Little-endian numbers; 0 behind the end.
uint32_t ReadNumber(std::string_view data, size_t at, int bytes) {
  uint32_t number = 0;
  for (int i = 0; i < bytes && at + i < data.size(); ++i) {
    number |= uint32_t{static_cast<unsigned char>(data[at + i])} << (8 * i);
  }
  return number;
}

// `out` has to come with the size that the directory gives: the result must fill it exactly, or
// the entry counts as damaged. Negative window bits mean bare deflate data without the zlib header
// and checksum.
bool Inflate(std::string_view packed, std::string* out) {
  z_stream stream = {};
  if (inflateInit2(&stream, -MAX_WBITS) != Z_OK) return false;
  stream.next_in = reinterpret_cast<Bytef*>(const_cast<char*>(packed.data()));
  stream.avail_in = static_cast<uInt>(packed.size());
  stream.next_out = reinterpret_cast<Bytef*>(out->data());
  stream.avail_out = static_cast<uInt>(out->size());
  const int result = inflate(&stream, Z_FINISH);
  const bool whole = result == Z_STREAM_END && stream.total_out == out->size();
  inflateEnd(&stream);
  return whole;
}

}  // namespace

bool ZipReader::Open(std::string_view data) {
  data_ = data;
  entries_.clear();
  // Only a comment may follow the end record, so its signature must begin within the last 22 +
  // 65535 bytes: with 100,000 bytes of data, not before 34,443.
  const size_t tail = data.size() - std::min(data.size(), kEndSize + kLongestComment);
  const size_t end = data.rfind(std::string_view("PK\5\6"));
  if (end == data.npos || end < tail || end + kEndSize > data.size()) return false;
  size_t at = ReadNumber(data, end + 16, 4);
  const uint32_t count = ReadNumber(data, end + 10, 2);
  entries_.reserve(count);
  for (uint32_t i = 0; i < count; ++i) {
    if (at + kDirectorySize > data.size() || !data.substr(at).starts_with("PK\1\2")) return false;
    const size_t name_size = ReadNumber(data, at + 28, 2);
    entries_.push_back({data.substr(at + kDirectorySize, name_size), ReadNumber(data, at + 10, 2),
                        ReadNumber(data, at + 20, 4), ReadNumber(data, at + 24, 4), ReadNumber(data, at + 42, 4)});
    at += kDirectorySize + name_size + ReadNumber(data, at + 30, 2) + ReadNumber(data, at + 32, 2);
  }
  // Find needs this same order. Stable, so that names differing only in letter case stay as they
  // are in the archive.
  std::ranges::stable_sort(entries_, platform::LessIgnoringCase(), &Entry::name);
  return true;
}

const ZipReader::Entry* ZipReader::Find(std::string_view name) const {
  const auto same = std::ranges::equal_range(entries_, name, platform::LessIgnoringCase(), &Entry::name);
  const auto exact = std::ranges::find(same, name, &Entry::name);
  return same.empty() ? nullptr : exact == same.end() ? &same.front() : &*exact;
}

bool ZipReader::Has(std::string_view name) const {
  const Entry* const entry = Find(name);
  return entry && entry->name == name;
}

std::optional<std::string> ZipReader::Read(std::string_view name, int64_t limit) const {
  const Entry* const entry = Find(name);
  if (!entry) return std::nullopt;
  // The names in front of the content may differ in length from those of the directory.
  const size_t local = entry->offset;
  // A header at 100 with a name of 8 bytes and 4 extra ones puts the content at 100 + 30 + 8 + 4 =
  // 142.
  const size_t begin = local + kLocalSize + ReadNumber(data_, local + 26, 2) + ReadNumber(data_, local + 28, 2);
  // The size is compared with `limit` before room for it is allocated, and `begin` before the
  // subtraction, which could wrap otherwise.
  if (entry->size > limit || begin > data_.size() || entry->packed_size > data_.size() - begin) return std::nullopt;
  const std::string_view packed = data_.substr(begin, entry->packed_size);
  if (entry->method == kStored) return packed.size() == entry->size ? std::optional(std::string(packed)) : std::nullopt;
  std::string content(entry->size, '\0');
  if (entry->method != kDeflated || !Inflate(packed, &content)) return std::nullopt;
  return content;
}

}  // namespace shared
