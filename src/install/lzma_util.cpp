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

// 0, or what became of the write. A disk that is full for a moment is only a warning to libarchive, and some file
// systems notice late what they could not keep: so a file counts when it reads as it was packed.
int CopyEntry(archive* reader, archive* disk, archive_entry* entry) {
  using platform::crypto::HashKind;
  platform::crypto::Hasher packed(HashKind::kSha256);
  int result = archive_write_header(disk, entry);
  const void* data = nullptr;
  size_t size = 0;
  la_int64_t offset = 0;
  while (result == ARCHIVE_OK) {
    const int read = archive_read_data_block(reader, &data, &size, &offset);
    if (read == ARCHIVE_EOF) {
      result = archive_write_finish_entry(disk);
      break;
    }
    if (read != ARCHIVE_OK) {
      LOG(ERROR) << "Read the archive: " << GetErrorText(reader);
      return LzmaUtil::kDamaged;
    }
    packed.Add({static_cast<const char*>(data), size});
    result = static_cast<int>(std::min<la_ssize_t>(archive_write_data_block(disk, data, size, offset), ARCHIVE_OK));
  }
  const char* const path = archive_entry_pathname(entry);
  if (result != ARCHIVE_OK) {
    LOG(ERROR) << "Write " << path << ": " << GetErrorText(disk);
    return ToResult(archive_errno(disk));
  }
  const bool is_folder = archive_entry_filetype(entry) == AE_IFDIR;
  if (is_folder || platform::crypto::HashFileHex(HashKind::kSha256, path) == platform::crypto::ToHex(packed.Finish())) {
    return 0;
  }
  LOG(ERROR) << path << " does not read as it was written";
  return EIO;
}

}  // namespace

int LzmaUtil::OpenArchive(const std::string& path, std::string_view list) {
  place_.size = -1;
  errno = 0;
  if (!file_.Open(path, platform::File::kRead)) {
    LOG(ERROR) << "Unable to open install archive: " << path;
    return ToResult(errno == 0 ? ENOENT : errno);
  }
  place_ = FindArchive(&file_, file_.size(), kArchiveMark).value_or(ArchivePlace{.size = file_.size()});
  if (place_.size < 0) return kDamaged;
  known_ = !list.empty() && list.find(Hash()) != std::string_view::npos;
  if (list.empty() || known_) return 0;
  LOG(ERROR) << "Another checksum than that of our archives: " << path;
  place_.size = -1;
  return kDamaged;
}

std::string LzmaUtil::Hash() {
  platform::crypto::Hasher hasher(platform::crypto::HashKind::kSha256);
  std::string piece(1 << 20, '\0');
  for (int64_t at = 0; at < place_.size;) {
    const int64_t wanted = std::min<int64_t>(std::ssize(piece), place_.size - at);
    const int64_t count = file_.ReadAt(place_.begin + at, piece.data(), wanted);
    if (count <= 0) return "unreadable";
    hasher.Add({piece.data(), static_cast<size_t>(count)});
    at += count;
  }
  return platform::crypto::ToHex(hasher.Finish());
}

int LzmaUtil::Extract(const std::string& folder, std::string* last_path) {
  if (place_.size < 0) return kDamaged;
  // Nothing of a foreign archive is written before all of it has been looked at.
  const int looked = known_ ? 0 : Read(nullptr, nullptr);
  return looked != 0 ? looked : Read(&folder, last_path);
}

int LzmaUtil::Read(const std::string* folder, std::string* last_path) {
  const auto source = std::make_unique<ArchivePiece>(&file_, place_);
  const Archive reader(archive_read_new()), disk(archive_write_disk_new());
  archive_read_support_format_7zip(reader.get());
  archive_write_disk_set_options(disk.get(), ARCHIVE_EXTRACT_TIME | ARCHIVE_EXTRACT_PERM);
  int read = source->Open(reader.get());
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
