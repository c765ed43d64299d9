#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>

namespace platform {

// An open file. It blocks; one thread at a time.
class File {
 public:
  // kCreate empties an existing file, kUpdate needs one. All but kRead read and write.
  enum Mode { kRead, kCreate, kAppend, kUpdate };

  File() = default;
  ~File();
  File(const File&) = delete;

  bool Open(const std::string& path, Mode mode);
  int64_t size() const;
  int64_t ReadAt(int64_t offset, void* data, int64_t size);  // bytes read, fewer only at the end; -1 failed
  bool Write(std::string_view data);                         // goes on where the last Write ended
  bool WriteAt(int64_t offset, std::string_view data);       // not with kAppend
  bool Close(bool sync = false);                             // false: not everything was written

 private:
  bool WriteAll(int64_t offset, std::string_view data);  // offset -1: where the last one ended

  int descriptor_ = -1;
  bool append_ = false, failed_ = false;
  std::string path_;
};

// Read only, for the package and tables of the installation: a file that somebody cuts short while it is mapped ends
// the process. Everything else goes through File.
class MappedFile {
 public:
  static std::shared_ptr<const MappedFile> Open(const std::string& path);  // null
  ~MappedFile();
  MappedFile(const MappedFile&) = delete;
  std::string_view data() const { return data_; }

 private:
  explicit MappedFile(std::string_view data) : data_(data) {}
  const std::string_view data_;
};

}  // namespace platform
