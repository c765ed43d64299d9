#pragma once

#include <cstdint>
#include <optional>
#include <string_view>

#include "platform/files/file.h"

struct archive;

namespace installer {

constexpr std::string_view kArchiveMark = "QXARCHIV";  // behind the packed archive, see lzma_util.h

struct ArchivePlace {
  int64_t begin = 0, size = 0;
};
// An archive that lies behind something else, which may be a program: it is followed by its length, 8 bytes, the lowest
// first, and a mark of 8. `end`: where the mark does. None: there is no such mark. size -1: more than the file has.
std::optional<ArchivePlace> FindArchive(platform::File* file, int64_t end, std::string_view mark);

// Such a place, as a file of its own for libarchive.
class ArchivePiece {
 public:
  ArchivePiece(platform::File* file, const ArchivePlace& place) : file_(file), place_(place) {}
  ArchivePiece(const ArchivePiece&) = delete;
  int Open(archive* reader);  // libarchive's result. This outlives the reader

 private:
  platform::File* const file_;
  const ArchivePlace place_;
  int64_t at_ = 0;
  char buffer_[1 << 16];
};

}  // namespace installer
