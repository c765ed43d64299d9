/*
 * Keeps a folder or file for this user alone. Both public functions end in KeepForUser, which
 * opens the path, checks its kind and owner and then sets the mode, all on one descriptor.
 */
#include "platform/files/own_files.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include "platform/base/log.h"
#include "platform/files/files.h"

namespace platform {
namespace {

// Through a descriptor, so that what is looked at is what is changed.
bool KeepForUser(const std::string& path, int flags, mode_t kind) {
  constexpr mode_t kUserOnly = 0700;
  // O_NOFOLLOW refuses a link as the last component only; links further up are followed.
  const int file = open(path.c_str(), O_RDONLY | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC | flags);
  struct stat status;
  const bool done = file >= 0 && fstat(file, &status) == 0 && (status.st_mode & S_IFMT) == kind &&
                    status.st_uid == geteuid() && fchmod(file, kUserOnly) == 0;
  if (!done) PLOG(ERROR) << "Not this user's own: " << path;
  if (file >= 0) close(file);
  return done;
}

}  // namespace

bool MakeOwnFolder(const std::string& path) {
  // CreateFolder is also true for a folder that was there before, perhaps another user's, so the
  // owner is checked afterwards.
  return CreateFolder(path) && KeepForUser(path, O_DIRECTORY, S_IFDIR);
}

bool AllowToRun(const std::string& file) {
  return KeepForUser(file, 0, S_IFREG);
}

}  // namespace platform
