/*
 * Finds an archive appended to another file by reading the trailer behind it, and lets libarchive
 * read that stretch as if it were a whole file. FindArchive yields the place; ArchivePiece keeps a
 * position within it, which the read and seek callbacks share.
 */
#include "install/archive_piece.h"

#include <archive.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>

namespace installer {

std::optional<ArchivePlace> FindArchive(platform::File* file, int64_t end, std::string_view mark) {
  unsigned char tail[16];
  constexpr int64_t kTail = sizeof tail;
  if (end < kTail || file->ReadAt(end - kTail, tail, kTail) != kTail ||
      std::string_view(reinterpret_cast<char*>(tail) + 8, 8) != mark) {
    return std::nullopt;
  }
  uint64_t size = 0;
  for (int i = 7; i >= 0; --i) size = size << 8 | tail[i];
  // Compared unsigned, so a length with its top bit set cannot pass as a negative one. With end
  // 1000 at most 984 fits, and a length of 256 gives begin 728.
  if (size > static_cast<uint64_t>(end - kTail)) return ArchivePlace{.size = -1};
  const auto length = static_cast<int64_t>(size);
  return ArchivePlace{end - kTail - length, length};
}

int ArchivePiece::Open(archive* reader) {
  archive_read_set_read_callback(reader, [](archive* asking, void* data, const void** buffer) -> la_ssize_t {
    auto* const piece = static_cast<ArchivePiece*>(data);
    // Stops at the end of the piece, not of the file: once at_ reaches the size, 0 bytes are
    // wanted, and libarchive takes a count of 0 as the end.
    const int64_t wanted = std::min<int64_t>(sizeof piece->buffer_, piece->place_.size - piece->at_);
    const int64_t count = piece->file_->ReadAt(piece->place_.begin + piece->at_, piece->buffer_, wanted);
    if (count < 0) archive_set_error(asking, EIO, "cannot be read");
    piece->at_ += std::max<int64_t>(count, 0);
    *buffer = piece->buffer_;
    return count;
  });
  archive_read_set_seek_callback(reader, [](archive*, void* data, la_int64_t offset, int whence) -> la_int64_t {
    auto* const piece = static_cast<ArchivePiece*>(data);
    const int64_t from = whence == SEEK_SET ? 0 : whence == SEEK_CUR ? piece->at_ : piece->place_.size;
    return piece->at_ = std::clamp<int64_t>(from + offset, 0, piece->place_.size);
  });
  archive_read_set_callback_data(reader, this);
  return archive_read_open1(reader);
}

}  // namespace installer
