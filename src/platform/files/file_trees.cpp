#include <dirent.h>
#include <errno.h>
#include <fcntl.h>
#include <limits.h>
#include <stdio.h>
#include <stdlib.h>
#include <sys/stat.h>
#include <unistd.h>

#include <filesystem>

#include "platform/base/ids.h"
#include "platform/base/log.h"
#include "platform/files/file.h"
#include "platform/files/files.h"
#include "platform/files/many_files.h"
#include "platform/files/path.h"

namespace platform {
namespace {

// None: nothing is there. Of a link that leads nowhere: what it is itself.
std::optional<FileInfo> GetInfoAt(int folder, const char* path) {
  struct stat status;
  if (fstatat(folder, path, &status, AT_SYMLINK_NOFOLLOW) != 0) return std::nullopt;
  FileInfo info;
  info.link = S_ISLNK(status.st_mode);
  if (struct stat target; info.link && fstatat(folder, path, &target, 0) == 0) status = target;
  info.folder = S_ISDIR(status.st_mode);
  info.size = status.st_size;
  info.modified_ms = status.st_mtim.tv_sec * int64_t{1000} + status.st_mtim.tv_nsec / 1'000'000;
  info.mode = status.st_mode;
  info.device = status.st_dev;
  info.inode = status.st_ino;
  return info;
}

// What is directly in `path`, its names after `prefix`. False: it could not be read to its end.
bool AddEntries(const std::string& path, const std::string& prefix, std::vector<FileInfo>* entries) {
  const std::unique_ptr<DIR, int (*)(DIR*)> folder(opendir(path.c_str()), closedir);
  while (folder) {
    errno = 0;
    const dirent* entry = readdir(folder.get());
    if (!entry) break;
    const std::string_view name = entry->d_name;
    if (name == "." || name == "..") continue;
    auto info = GetInfoAt(dirfd(folder.get()), entry->d_name);
    if (!info) continue;  // gone since
    info->name = prefix + entry->d_name;
    entries->push_back(std::move(*info));
  }
  if (errno == 0) return true;
  PLOG(ERROR) << "List " << path;
  return false;
}

bool CopyData(const std::string& from, const std::string& to) {
  File source, copy;
  if (!source.Open(from, File::kRead) || !copy.Open(to, File::kCreate)) return false;
  std::string buffer(1 << 18, '\0');
  for (int64_t offset = 0;;) {
    const int64_t count = source.ReadAt(offset, buffer.data(), buffer.size());
    if (count < 0 || !copy.Write({buffer.data(), static_cast<size_t>(count)})) return false;
    if (count == 0) return copy.Close();
    offset += count;
  }
}

bool CopyLink(const std::string& from, const std::string& to) {
  char target[PATH_MAX];
  const ssize_t size = readlink(from.c_str(), target, sizeof target - 1);
  if (size >= 0) {
    target[size] = 0;
    if (symlink(target, to.c_str()) == 0) return true;
  }
  PLOG(ERROR) << "Copy link " << from;
  return false;
}

bool CopyTree(const std::string& from, const std::string& to);

bool CopyFolder(const std::string& from, const std::string& to) {
  if (mkdir(to.c_str(), 0700) != 0) {
    PLOG(ERROR) << "Create folder " << to;
    return false;
  }
  std::vector<FileInfo> entries;
  if (!AddEntries(from, "", &entries)) return false;
  for (const FileInfo& entry : entries) {
    if (!CopyTree(JoinPath(from, entry.name), JoinPath(to, entry.name))) return false;
  }
  return true;
}

// Nothing is at `to` yet.
bool CopyTree(const std::string& from, const std::string& to) {
  struct stat status;
  if (lstat(from.c_str(), &status) != 0) {
    PLOG(ERROR) << "Copy " << from;
    return false;
  }
  if (S_ISLNK(status.st_mode)) return CopyLink(from, to);
  if (!S_ISDIR(status.st_mode) && !S_ISREG(status.st_mode)) {
    LOG(ERROR) << "Neither file nor folder: " << from;
    return false;
  }
  if (!(S_ISDIR(status.st_mode) ? CopyFolder(from, to) : CopyData(from, to))) return false;
  // Last: a folder may be read-only, and what goes into it changes its time.
  const timespec times[] = {status.st_atim, status.st_mtim};
  if (chmod(to.c_str(), status.st_mode & 07777) == 0 && utimensat(AT_FDCWD, to.c_str(), times, 0) == 0) return true;
  PLOG(ERROR) << "Keep mode and time of " << from;
  return false;
}

// A file's data, or everything on the disk of a folder: one call instead of one for each file.
bool Sync(const std::string& path) {
  const int descriptor = open(path.c_str(), O_RDONLY | O_CLOEXEC);
  const bool done = descriptor >= 0 && (IsFolder(path) ? syncfs(descriptor) : fsync(descriptor)) == 0;
  if (!done) PLOG(ERROR) << "Sync " << path;
  if (descriptor >= 0) close(descriptor);
  return done;
}

std::string ParentOf(const std::string& path) {
  std::string parent = FolderOf(path);
  return parent.empty() ? "." : parent;
}

bool IsRealPathInside(const std::string& path, const std::string& folder) {
  char inner[PATH_MAX], outer[PATH_MAX];
  return realpath(path.c_str(), inner) && realpath(folder.c_str(), outer) && IsInside(inner, outer);
}

}  // namespace

std::optional<FileInfo> GetFileInfo(const std::string& path) {
  auto info = GetInfoAt(AT_FDCWD, path.c_str());
  if (info) info->name = NameOf(path);
  return info;
}

std::vector<FileInfo> ListFolder(const std::string& path, bool recursive) {
  std::vector<FileInfo> entries;
  AddEntries(path, "", &entries);
  for (size_t i = 0; recursive && i < entries.size(); ++i) {
    if (!entries[i].folder || entries[i].link) continue;
    const std::string name = entries[i].name;
    AddEntries(JoinPath(path, name), name + "/", &entries);
  }
  return entries;
}

bool CopyPath(const std::string& from, const std::string& to) {
  const auto info = GetFileInfo(from);
  const bool link = info && info->link;
  if (info && info->folder && !link && IsRealPathInside(ParentOf(to), from)) {
    LOG(ERROR) << "Copy " << from << " into itself: " << to;
    return false;
  }
  // Complete or not at all: it grows beside its place.
  const std::string copy = JoinPath(ParentOf(to), ".copy-" + NewGuid());
  if (CopyTree(from, copy) && (link || Sync(copy))) {
    if (rename(copy.c_str(), to.c_str()) == 0) return true;
    PLOG(ERROR) << "Copy " << from << " to " << to;
  }
  DeletePath(copy, true);
  return false;
}

bool MovePath(const std::string& from, const std::string& to) {
  if (rename(from.c_str(), to.c_str()) == 0) return true;
  if (errno != EXDEV) {
    PLOG(ERROR) << "Move " << from << " to " << to;
    return false;
  }
  if (!CanCreateIn(ParentOf(from))) {
    LOG(ERROR) << "Move " << from << ": its folder is read-only";
    return false;
  }
  if (!CopyPath(from, to) || !Sync(ParentOf(to))) return false;
  // Everything is at its new place: what cannot be deleted is a left-over and no failure.
  if (!DeletePath(from, true)) LOG(WARNING) << "Left behind after a move: " << from;
  return true;
}

bool LinkOrCopyFile(const std::string& from, const std::string& to) {
  return link(from.c_str(), to.c_str()) == 0 || (errno != EEXIST && CopyTree(from, to));
}

bool SyncDisk(const std::string& path) {
  return Sync(IsFolder(path) ? path : ParentOf(path));
}

bool CanListFolder(const std::string& path) {
  std::vector<FileInfo> entries;
  return AddEntries(path, "", &entries);
}

bool DeletePath(const std::string& path, bool recursive) {
  std::error_code error;
  // With a "/" at its end a link would count as the folder that it leads to.
  const std::string entry = JoinPath(FolderOf(path), NameOf(path));
  // Opens folders without following links, also those put there meanwhile.
  if (recursive) {
    std::filesystem::remove_all(entry, error);
  } else {
    std::filesystem::remove(entry, error);
  }
  if (!error || error == std::errc::not_a_directory) return true;
  LOG(ERROR) << "Delete " << path << ": " << error.message();
  return false;
}

}  // namespace platform
