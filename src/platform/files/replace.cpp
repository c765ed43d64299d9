/*
 * Puts one path in the place of another and keeps the former one. It first lets the kernel
 * exchange both names in one step, and falls back to separate moves where that is not supported.
 */
#include "platform/files/replace.h"

#include <errno.h>
#include <fcntl.h>
#include <stdio.h>

#include "platform/base/log.h"
#include "platform/files/files.h"
#include "platform/files/many_files.h"

namespace platform {
namespace {

bool Exchange(const std::string& a, const std::string& b) {
  return renameat2(AT_FDCWD, a.c_str(), AT_FDCWD, b.c_str(), RENAME_EXCHANGE) == 0;
}

}  // namespace

bool ReplacePath(const std::string& from, const std::string& to, const std::string& old) {
  if (Exchange(from, to)) {
    // After the exchange `from` names the former content of `to`.
    if (MovePath(from, old)) return true;
    if (!Exchange(from, to)) PLOG(ERROR) << "Exchange " << from << " and " << to << " again";
    return false;
  }
  if (errno != EXDEV && errno != EINVAL && errno != ENOSYS) {
    PLOG(ERROR) << "Exchange " << from << " and " << to;
    return false;
  }
  // The old file gets its second place first, so `to` still has its content until the new file
  // replaces it.
  if (!IsFolder(to)) return LinkOrCopyFile(to, old) && MovePath(from, to);
  if (!MovePath(to, old)) return false;
  if (MovePath(from, to)) return true;
  DeletePath(to, true);  // a copy
  if (!MovePath(old, to)) LOG(ERROR) << to << " stays in " << old;
  return false;
}

}  // namespace platform
