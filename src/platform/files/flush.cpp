#include "platform/files/flush.h"

#include <errno.h>
#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <system_error>
#include <thread>
#include <vector>

#include "platform/base/log.h"

namespace platform {
namespace {

template <class Work>
bool FlushPath(const std::string& path, const Work& work) {
  const int descriptor = open(path.c_str(), O_RDONLY | O_CLOEXEC | O_NONBLOCK);
  if (descriptor < 0 && errno == ENOENT) return true;
  // Some file systems cannot flush a folder, and need not.
  const bool done = descriptor >= 0 && (work(descriptor) == 0 || errno == EINVAL);
  if (!done) PLOG(ERROR) << "Flush " << path;
  if (descriptor >= 0) close(descriptor);
  return done;
}

}  // namespace

bool FlushPaths(const std::set<std::string>& paths) {
  // All are on their way before the first is waited for.
  for (const std::string& path : paths) {
    FlushPath(path, [](int descriptor) {
      sync_file_range(descriptor, 0, 0, SYNC_FILE_RANGE_WRITE);
      return 0;
    });
  }
  // Disks end many flushes at once as fast as one.
  constexpr size_t kPathsPerThread = 4, kMostThreads = 16;
  const std::vector<std::string> all(paths.begin(), paths.end());
  std::atomic<size_t> next = 0;
  std::atomic<bool> flushed = true;
  const auto flush = [&] {
    for (size_t i = next++; i < all.size() && flushed; i = next++) {
      if (!FlushPath(all[i], fsync)) flushed = false;
    }
  };
  std::vector<std::jthread> others;
  try {
    for (size_t i = 1; i < std::min(all.size() / kPathsPerThread, kMostThreads); ++i) others.emplace_back(flush);
  } catch (const std::system_error& error) {
    LOG(WARNING) << "No further thread to flush files: " << error.what();
  }
  flush();
  others.clear();
  return flushed;
}

}  // namespace platform
