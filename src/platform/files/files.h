#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace platform {

// All of this blocks: the UI thread uses it for small files and look-ups only. New folders have mode 0700, new files
// 0600.

struct FileInfo {
  std::string name;
  bool folder = false, link = false;  // folder: also through a link
  int64_t size = 0, modified_ms = 0;
  uint32_t mode = 0;
  uint64_t device = 0, inode = 0;  // paths with the same device are on one "drive"
};

std::optional<FileInfo> GetFileInfo(const std::string& path);  // none: nothing is there, not even a broken link
bool PathExists(const std::string& path);                      // through links
bool IsFolder(const std::string& path);
bool IsSameFile(const std::string& a, const std::string& b);  // also through links
// Without "." and ".."; recursive: names are relative paths, folders before what they hold, links are not followed.
std::vector<FileInfo> ListFolder(const std::string& path, bool recursive = false);

std::optional<std::string> ReadFile(const std::string& path, int64_t limit);  // none: longer, missing, unreadable
bool WriteFile(const std::string& path, std::string_view data);  // the old content stays until the new one is on disk
bool CreateFolder(const std::string& path);                      // with its parents; true when it is there
// Both take folders with all they hold. A file replaces a file at `to`, a folder an empty folder.
bool MovePath(const std::string& from, const std::string& to);  // copies where it cannot rename, then deletes
bool CopyPath(const std::string& from, const std::string& to);  // times and modes stay; a link stays a link
bool DeletePath(const std::string& path, bool recursive);       // true when nothing is there afterwards
std::string CreateTemporaryFolder(const std::string& parent, std::string_view prefix);  // "" on failure
std::string CreateTemporaryFile(const std::string& parent, std::string_view prefix, std::string_view extension);
bool CanCreateIn(const std::string& folder);
bool IsReadOnly(const std::string& path);
bool SetReadOnly(const std::string& path, bool on);
int64_t FreeBytes(const std::string& path);  // for this user; -1 unknown

// The file is a running program, which cannot be written in place.
bool IsRunningProgram(const std::string& path);
// The existing path below `folder` that equals `relative` but for letter case; "" for none.
std::string FindIgnoringCase(const std::string& folder, std::string_view relative);

}  // namespace platform
