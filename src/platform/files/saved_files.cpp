#include "platform/files/saved_files.h"

#include <stdlib.h>
#include <sys/stat.h>

#include "platform/base/log.h"
#include "platform/files/files.h"

namespace platform {
namespace {

// By the umask. To ask the system for that is to change it, also for the other threads.
mode_t GetRightsOfNewFiles() {
  constexpr std::string_view kName = "\nUmask:";
  constexpr int kUsual = 022;
  const std::string status = ReadFile("/proc/self/status", 1 << 16).value_or("");
  const size_t found = status.find(kName);
  const auto umask = found == status.npos ? kUsual : strtol(status.c_str() + found + kName.size(), nullptr, 8);
  return 0666 & ~umask;
}

}  // namespace

bool SaveForUser(const std::string& path, const std::function<bool()>& make) {
  constexpr mode_t kOwner = 0600;
  struct stat status;
  const bool exists = stat(path.c_str(), &status) == 0;
  const mode_t rights = exists ? (status.st_mode & 0777) | kOwner : GetRightsOfNewFiles();
  if (!make()) return false;
  if (chmod(path.c_str(), rights) != 0) PLOG(WARNING) << "Rights of " << path;  // not every disk has them
  return true;
}

}  // namespace platform
