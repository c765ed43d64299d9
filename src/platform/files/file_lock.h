#pragma once

#include <string>

namespace platform {

// Keeps other processes, and other locks of this one, from what a file stands for. The system ends it with the process,
// however that ends.
class FileLock {
 public:
  FileLock() = default;
  ~FileLock() { Release(); }
  FileLock(const FileLock&) = delete;

  enum Result { kTaken, kHeldByOther, kImpossible };  // the last: no such file can be made, or its disk knows no locks
  Result Take(const std::string& path);               // makes the file, which stays
  Result TakeFolder(const std::string& path);         // leaves nothing in it
  void Release();

 private:
  int descriptor_ = -1;
};

}  // namespace platform
