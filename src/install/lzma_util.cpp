#include "install/lzma_util.h"

#include <archive.h>
#include <archive_entry.h>

#include <cerrno>
#include <memory>

#include "platform/base/log.h"
#include "platform/crypto/crypto.h"
#include "platform/files/known_folders.h"
#include "platform/files/path.h"
#include "platform/system/program_section.h"

namespace installer {

// The piece of the file that libarchive reads.
struct ArchiveSource {
  explicit ArchiveSource(LzmaUtil* util) : util(util) {}

  static la_ssize_t Read(archive* reader, void* data, const void** buffer) {
    auto* source = static_cast<ArchiveSource*>(data);
    const int64_t wanted = std::min<int64_t>(sizeof source->piece, source->util->size_ - source->at);
    const int64_t count = source->util->file_.ReadAt(source->util->begin_ + source->at, source->piece, wanted);
    if (count < 0) archive_set_error(reader, EIO, "cannot be read");
    source->at += std::max<int64_t>(count, 0);
    *buffer = source->piece;
    return count;
  }
  static la_int64_t Seek(archive*, void* data, la_int64_t offset, int whence) {
    auto* source = static_cast<ArchiveSource*>(data);
    const int64_t size = source->util->size_;
    const int64_t from = whence == SEEK_SET ? 0 : whence == SEEK_CUR ? source->at : size;
    source->at = std::clamp<int64_t>(from + offset, 0, size);
    return source->at;
  }

  LzmaUtil* const util;
  int64_t at = 0;
  char piece[1 << 16];
};

namespace {

struct Free {
  void operator()(archive* one) const { archive_free(one); }
};
using Archive = std::unique_ptr<archive, Free>;

int ToResult(int error) {
  switch (error) {
    case ENOENT:
      return LzmaUtil::kMissing;
    case EACCES:
    case EPERM:
    case EROFS:
      return LzmaUtil::kNoRight;
    case ENOSPC:
    case EDQUOT:
      return LzmaUtil::kDiskFull;
    default:
      return error > 0 ? error : EIO;
  }
}

std::string GetErrorText(archive* of) {
  const char* text = archive_error_string(of);
  return text ? text : "";
}

// A name inside the folder of a file or folder; else null.
const char* GetSafeName(archive_entry* entry) {
  const char* name = archive_entry_pathname_utf8(entry);
  const bool plain = archive_entry_filetype(entry) == AE_IFREG || archive_entry_filetype(entry) == AE_IFDIR;
  const std::string_view text = name ? name : "";
  const bool safe = plain && !archive_entry_hardlink(entry) && !archive_entry_symlink(entry) && !text.empty() &&
                    !text.starts_with('/') && ("/" + std::string(text) + "/").find("/../") == std::string::npos;
  if (!safe) LOG(ERROR) << "Refused because of \"" << text << "\"";
  return safe ? name : nullptr;
}

// 0, or what became of the write.
int CopyEntry(archive* reader, archive* disk, archive_entry* entry) {
  int result = archive_write_header(disk, entry);
  const void* data = nullptr;
  size_t size = 0;
  la_int64_t offset = 0;
  while (result >= ARCHIVE_WARN) {
    const int read = archive_read_data_block(reader, &data, &size, &offset);
    if (read == ARCHIVE_EOF) {
      result = archive_write_finish_entry(disk);
      break;
    }
    if (read < ARCHIVE_WARN) {
      LOG(ERROR) << "Read the archive: " << GetErrorText(reader);
      return LzmaUtil::kDamaged;
    }
    result = static_cast<int>(std::min<la_ssize_t>(archive_write_data_block(disk, data, size, offset), ARCHIVE_OK));
  }
  if (result == ARCHIVE_OK) return 0;
  LOG(ERROR) << "Write " << archive_entry_pathname(entry) << ": " << GetErrorText(disk);
  return ToResult(archive_errno(disk));
}

}  // namespace

int LzmaUtil::OpenArchive(const std::string& path, std::string_view list) {
  size_ = -1;
  errno = 0;
  if (!file_.Open(path, platform::File::kRead)) {
    LOG(ERROR) << "Unable to open install archive: " << path;
    return ToResult(errno == 0 ? ENOENT : errno);
  }
  begin_ = 0;
  size_ = file_.size();
  unsigned char tail[16] = {};
  if (size_ > static_cast<int64_t>(sizeof tail) &&
      file_.ReadAt(size_ - sizeof tail, tail, sizeof tail) == sizeof tail &&
      std::string_view(reinterpret_cast<char*>(tail) + 8, 8) == kArchiveMark) {
    uint64_t length = 0;
    for (int i = 7; i >= 0; --i) length = length << 8 | tail[i];
    const int64_t end = size_ - static_cast<int64_t>(sizeof tail);
    if (length > static_cast<uint64_t>(end)) {
      size_ = -1;
      return kDamaged;
    }
    size_ = static_cast<int64_t>(length);
    begin_ = end - size_;
  }
  known_ = !list.empty() && list.find(Hash()) != std::string_view::npos;
  if (list.empty() || known_) return 0;
  LOG(ERROR) << "Another checksum than that of our archives: " << path;
  size_ = -1;
  return kDamaged;
}

std::string LzmaUtil::Hash() {
  platform::crypto::Hasher hasher(platform::crypto::HashKind::kSha256);
  std::string piece(1 << 20, '\0');
  for (int64_t at = 0; at < size_;) {
    const int64_t count =
        file_.ReadAt(begin_ + at, piece.data(), std::min<int64_t>(static_cast<int64_t>(piece.size()), size_ - at));
    if (count <= 0) return "unreadable";
    hasher.Add({piece.data(), static_cast<size_t>(count)});
    at += count;
  }
  return platform::crypto::ToHex(hasher.Finish());
}

int LzmaUtil::Extract(const std::string& folder, std::string* last_path) {
  if (size_ < 0) return kDamaged;
  // Nothing of a foreign archive is written before all of it has been looked at.
  const int looked = known_ ? 0 : Read(nullptr, nullptr);
  return looked != 0 ? looked : Read(&folder, last_path);
}

int LzmaUtil::Read(const std::string* folder, std::string* last_path) {
  const Archive reader(archive_read_new()), disk(archive_write_disk_new());
  archive_read_support_format_7zip(reader.get());
  archive_write_disk_set_options(disk.get(), ARCHIVE_EXTRACT_TIME | ARCHIVE_EXTRACT_PERM);
  const auto source = std::make_unique<ArchiveSource>(this);
  archive_read_set_read_callback(reader.get(), ArchiveSource::Read);
  archive_read_set_seek_callback(reader.get(), ArchiveSource::Seek);
  archive_read_set_callback_data(reader.get(), source.get());
  int read = archive_read_open1(reader.get());
  archive_entry* entry = nullptr;
  while (read >= ARCHIVE_WARN && (read = archive_read_next_header(reader.get(), &entry)) >= ARCHIVE_WARN) {
    if (read == ARCHIVE_EOF) return 0;
    const char* name = GetSafeName(entry);
    if (!name) return kDamaged;
    if (!folder) continue;
    const std::string path = platform::JoinPath(*folder, name);
    archive_entry_copy_pathname(entry, path.c_str());
    const bool is_folder = archive_entry_filetype(entry) == AE_IFDIR;
    archive_entry_set_perm(entry, (archive_entry_perm(entry) & 0755) | (is_folder ? 0700 : 0600));
    if (const int result = CopyEntry(reader.get(), disk.get(), entry); result != 0) return result;
    if (last_path) *last_path = path;
  }
  LOG(ERROR) << "Read the archive: " << GetErrorText(reader.get());
  return kDamaged;
}

std::string GetArchiveChecksums() {
  return platform::ReadProgramSection(platform::GetProgramFile(), ".qxarchives");
}

}  // namespace installer
