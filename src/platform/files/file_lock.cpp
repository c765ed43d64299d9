#include "platform/files/file_lock.h"

#include <errno.h>
#include <fcntl.h>
#include <sys/file.h>
#include <unistd.h>

#include "platform/base/log.h"

namespace platform {

FileLock::Result FileLock::Take(const std::string& path) {
  Release();
  descriptor_ = open(path.c_str(), O_RDWR | O_CREAT | O_CLOEXEC | O_NOFOLLOW, 0600);
  struct flock whole = {};
  whole.l_type = F_WRLCK;
  whole.l_whence = SEEK_SET;
  if (descriptor_ >= 0 && fcntl(descriptor_, F_OFD_SETLK, &whole) == 0) return kTaken;
  const bool held = descriptor_ >= 0 && (errno == EAGAIN || errno == EACCES);
  if (!held) PLOG(WARNING) << "Lock " << path;
  Release();
  return held ? kHeldByOther : kImpossible;
}

FileLock::Result FileLock::TakeFolder(const std::string& path) {
  Release();
  descriptor_ = open(path.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC);
  if (descriptor_ >= 0 && flock(descriptor_, LOCK_EX | LOCK_NB) == 0) return kTaken;
  const bool held = descriptor_ >= 0 && errno == EWOULDBLOCK;
  if (!held) PLOG(WARNING) << "Lock " << path;
  Release();
  return held ? kHeldByOther : kImpossible;
}

void FileLock::Release() {
  if (descriptor_ >= 0) close(descriptor_);
  descriptor_ = -1;
}

}  // namespace platform
