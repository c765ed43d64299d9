#pragma once

#include <atomic>
#include <string>
#include <string_view>

#include "platform/files/file.h"

namespace platform::http {

// A file that grows beside its place and goes there when it is complete. Inside this folder only.
class Download {
 public:
  explicit Download(std::string path);
  ~Download();  // deletes what is not complete
  Download(const Download&) = delete;
  bool Write(std::string_view data);
  bool Complete();                       // on the disk, then at its place: takes a while
  void Abandon() { abandoned_ = true; }  // any thread: Complete leaves everything as it was

 private:
  const std::string path_, growing_path_;
  File file_;
  bool open_ = false;
  std::atomic<bool> abandoned_ = false;
};

}  // namespace platform::http
