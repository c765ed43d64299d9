#include "platform/files/flush.h"

#include <errno.h>
#include <fcntl.h>
#include <unistd.h>

#include <algorithm>

#include "platform/base/log.h"

namespace platform {

bool FlushPaths(const std::set<std::string>& paths) {
  const auto for_each = [&](const auto& work) {
    return std::ranges::all_of(paths, [&](const std::string& path) {
      const int descriptor = open(path.c_str(), O_RDONLY | O_CLOEXEC | O_NONBLOCK);
      if (descriptor < 0 && errno == ENOENT) return true;
      // Some file systems cannot flush a folder, and need not.
      const bool done = descriptor >= 0 && (work(descriptor) == 0 || errno == EINVAL);
      if (!done) PLOG(ERROR) << "Flush " << path;
      if (descriptor >= 0) close(descriptor);
      return done;
    });
  };
  // All are on their way before the first is waited for.
  for_each([](int descriptor) {
    sync_file_range(descriptor, 0, 0, SYNC_FILE_RANGE_WRITE);
    return 0;
  });
  return for_each(fsync);
}

}  // namespace platform
