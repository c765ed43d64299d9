#pragma once

#include <string>
#include <string_view>

#include "platform/files/file.h"

namespace shared {

// Collects small writes and hands them to the file in large pieces.
class BufferedFileWriter {
 public:
  explicit BufferedFileWriter(int capacity) : capacity_(capacity) {}
  bool Initialize(const std::string& path);  // makes the parent folder; empties an existing file
  bool Write(std::string_view data);
  bool Flush();
  bool Close();  // false: not everything was written; the caller deletes the file

 private:
  bool Fits(std::string_view data) const { return buffer_.size() + data.size() < capacity_; }

  const size_t capacity_;
  platform::File file_;
  std::string buffer_;
  bool ok_ = true, open_ = false;
};

}  // namespace shared
