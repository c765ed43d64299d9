#pragma once

#include <memory>
#include <set>
#include <string>
#include <vector>

namespace platform {

// Waits until files are on the disk, and names in folders. What is gone is passed over. Many at once take little longer
// than one. Blocks.
bool FlushPaths(const std::set<std::string>& paths);

// Files are on their way to the disk while their writer goes on; whoever flushes them later waits less.
void BeginFlush(const std::vector<std::string>& paths);

// As FlushPaths, for files that come one after another: each is on its way while the next is made. One thread.
class BackgroundFlush {
 public:
  BackgroundFlush();
  ~BackgroundFlush();
  void Add(const std::string& path);
  bool Wait();  // for all since the last time; false: one of them is not there

 private:
  struct Queue;
  std::shared_ptr<Queue> queue_;
};

}  // namespace platform
