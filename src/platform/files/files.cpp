#include "platform/files/files.h"

#include <errno.h>
#include <fcntl.h>
#include <limits.h>
#include <locale.h>
#include <stdlib.h>
#include <sys/stat.h>
#include <sys/statvfs.h>
#include <unistd.h>
#include <wctype.h>

#include "platform/base/log.h"
#include "platform/files/file.h"
#include "platform/files/full_disk.h"
#include "platform/files/path.h"

namespace platform {
namespace {

// Where a write to `path` ends up, whether something is there or not. "" when links go round in a circle.
std::string FollowLinks(std::string path) {
  for (int i = 0; i < 40; ++i) {
    char target[PATH_MAX];
    const ssize_t size = readlink(path.c_str(), target, sizeof target);
    if (size < 0) return path;
    const std::string_view text(target, size);
    path = text.starts_with('/') ? std::string(text) : JoinPath(FolderOf(path), text);
  }
  LOG(ERROR) << "Too many links: " << path;
  return {};
}

// Letters without case. Bytes that are no UTF-8 stand for themselves.
std::wstring Fold(std::string_view text) {
  static const locale_t utf8 = newlocale(LC_CTYPE_MASK, "C.UTF-8", nullptr);
  const locale_t before = uselocale(utf8);
  std::wstring folded;
  mbstate_t state = {};
  while (!text.empty()) {
    wchar_t letter;
    size_t size = mbrtowc(&letter, text.data(), text.size(), &state);
    if (size == 0 || size > text.size()) {
      state = {};
      size = 1;
      letter = 0x110000 + static_cast<unsigned char>(text[0]);
    }
    folded += towlower(letter);
    text.remove_prefix(size);
  }
  uselocale(before);
  return folded;
}

std::string TemporaryPattern(const std::string& parent, std::string_view prefix, std::string_view extension) {
  if (prefix.find('/') != prefix.npos || extension.find('/') != extension.npos) {
    LOG(ERROR) << "No name for a temporary file: " << prefix << extension;
    return {};
  }
  return JoinPath(parent.empty() ? "." : parent, std::string(prefix) + "XXXXXX" + std::string(extension));
}

std::mutex full_disk_lock;
std::string full_disk;  // guarded by it

}  // namespace

bool PathExists(const std::string& path) {
  struct stat status;
  return stat(path.c_str(), &status) == 0;
}

bool IsFolder(const std::string& path) {
  struct stat status;
  return stat(path.c_str(), &status) == 0 && S_ISDIR(status.st_mode);
}

bool IsSameFile(const std::string& a, const std::string& b) {
  struct stat first, second;
  return stat(a.c_str(), &first) == 0 && stat(b.c_str(), &second) == 0 && first.st_dev == second.st_dev &&
         first.st_ino == second.st_ino;
}

std::optional<std::string> ReadFile(const std::string& path, int64_t limit) {
  File file;
  if (!file.Open(path, File::kRead)) return std::nullopt;
  std::string data;
  // The size is a hint: a file may grow, and those of the system say 0.
  int64_t wanted = file.size() + 1;
  while (static_cast<int64_t>(data.size()) <= limit) {
    const int64_t have = data.size(), size = std::min(std::max(wanted, have + 4096), limit + 1) - have;
    data.resize(have + size);
    const int64_t count = file.ReadAt(have, data.data() + have, size);
    if (count < 0) return std::nullopt;
    data.resize(have + count);
    if (count < size) return data;
    wanted = 2 * static_cast<int64_t>(data.size());
  }
  LOG(ERROR) << "Longer than " << limit << " bytes: " << path;
  return std::nullopt;
}

bool WriteFile(const std::string& path, std::string_view data) {
  const std::string target = FollowLinks(path);
  if (target.empty()) return false;
  struct stat status;
  const bool exists = stat(target.c_str(), &status) == 0;
  if (exists && (!S_ISREG(status.st_mode) || IsReadOnly(target))) {
    LOG(ERROR) << "Write " << path << (S_ISREG(status.st_mode) ? ": it is read-only" : ": it is no file");
    return false;
  }
  const std::string written = CreateTemporaryFile(FolderOf(target), ".write-", "");
  if (written.empty()) return false;
  File file;
  bool done = file.Open(written, File::kUpdate) && file.Write(data);
  done = file.Close(done) && done;
  if (done && ((exists && chmod(written.c_str(), status.st_mode & 07777) != 0) ||
               rename(written.c_str(), target.c_str()) != 0)) {
    PLOG(ERROR) << "Put into place " << target;
    done = false;
  }
  if (!done) unlink(written.c_str());
  return done;
}

bool CreateFolder(const std::string& path) {
  if (IsFolder(path)) return true;
  const std::string parent = FolderOf(path);
  if (!parent.empty() && parent != path && !CreateFolder(parent)) return false;
  // Somebody else may have made it since.
  if (mkdir(path.c_str(), 0700) == 0 || IsFolder(path)) return true;
  PLOG(ERROR) << "Create folder " << path;
  return false;
}

std::string CreateTemporaryFolder(const std::string& parent, std::string_view prefix) {
  std::string path = TemporaryPattern(parent, prefix, "");
  if (path.empty()) return {};
  if (mkdtemp(path.data())) return path;
  PLOG(ERROR) << "Create a folder in " << parent;
  return {};
}

std::string CreateTemporaryFile(const std::string& parent, std::string_view prefix, std::string_view extension) {
  std::string path = TemporaryPattern(parent, prefix, extension);
  if (path.empty()) return {};
  const int descriptor = mkostemps(path.data(), extension.size(), O_CLOEXEC);
  if (descriptor < 0) {
    PLOG(ERROR) << "Create a file in " << parent;
    return {};
  }
  close(descriptor);
  return path;
}

bool CanCreateIn(const std::string& folder) {
  return IsFolder(folder) && faccessat(AT_FDCWD, folder.c_str(), W_OK | X_OK, AT_EACCESS) == 0;
}

bool IsReadOnly(const std::string& path) {
  struct stat status;
  if (stat(path.c_str(), &status) != 0) return false;
  // The mode as well: the system lets the administrator write everything.
  return (status.st_mode & 0222) == 0 || faccessat(AT_FDCWD, path.c_str(), W_OK, AT_EACCESS) != 0;
}

bool SetReadOnly(const std::string& path, bool on) {
  struct stat status;
  if (stat(path.c_str(), &status) == 0) {
    const mode_t mode = on ? status.st_mode & ~0222 : status.st_mode | 0200;
    if (mode == status.st_mode || chmod(path.c_str(), mode & 07777) == 0) return true;
  }
  PLOG(ERROR) << "Change the mode of " << path;
  return false;
}

void SetFullDiskForTests(const std::string& folder) {
  std::lock_guard guard(full_disk_lock);
  full_disk = folder;
}

int64_t FreeBytes(const std::string& path) {
  if (std::lock_guard guard(full_disk_lock); !full_disk.empty() && path == full_disk) return 0;
  struct statvfs status;
  // Some network and encrypted file systems count nothing, and would look full.
  if (statvfs(path.c_str(), &status) != 0 || status.f_blocks == 0) return -1;
  return static_cast<int64_t>(status.f_bavail) * static_cast<int64_t>(status.f_frsize);
}

bool IsRunningProgram(const std::string& path) {
  const int descriptor = open(path.c_str(), O_WRONLY | O_CLOEXEC | O_NONBLOCK);
  if (descriptor < 0) return errno == ETXTBSY;
  close(descriptor);
  return false;
}

std::string FindIgnoringCase(const std::string& folder, std::string_view relative) {
  while (relative.starts_with('/') || relative.starts_with("./")) relative.remove_prefix(1);
  const std::string name(relative.substr(0, relative.find('/')));
  const std::string_view rest = relative.substr(name.size());
  if (name.empty() || name == ".") return PathExists(folder) ? folder : "";
  if (name == "..") return {};  // leads out
  // Several may differ in case only; the one as written comes first, and counts if the rest is there.
  std::vector<std::string> candidates;
  if (PathExists(JoinPath(folder, name))) candidates.push_back(name);
  for (const FileInfo& info : ListFolder(folder)) {
    if (info.name != name && Fold(info.name) == Fold(name)) candidates.push_back(info.name);
  }
  for (const std::string& candidate : candidates) {
    if (std::string found = FindIgnoringCase(JoinPath(folder, candidate), rest); !found.empty()) return found;
  }
  return {};
}

}  // namespace platform
