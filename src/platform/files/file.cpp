#include "platform/files/file.h"

#include <errno.h>
#include <fcntl.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <unistd.h>

#include "platform/base/log.h"

namespace platform {
namespace {

int FlagsOf(File::Mode mode) {
  switch (mode) {
    case File::kRead:
      return O_RDONLY;
    case File::kCreate:
      return O_RDWR | O_CREAT | O_TRUNC;
    case File::kAppend:
      return O_RDWR | O_CREAT | O_APPEND;
    case File::kUpdate:
      return O_RDWR;
  }
  return O_RDONLY;
}

}  // namespace

File::~File() {
  Close();
}

bool File::Open(const std::string& path, Mode mode) {
  Close();
  path_ = path;
  append_ = mode == kAppend;
  failed_ = true;
  // A pipe without a writer would block the opening itself.
  descriptor_ = open(path.c_str(), FlagsOf(mode) | O_CLOEXEC | O_NONBLOCK, 0600);
  if (descriptor_ < 0) {
    // Whether a file is there is often found out by reading it.
    if (errno == ENOENT && mode == kRead) {
      VLOG(1) << "No file " << path;
    } else {
      PLOG(ERROR) << "Open " << path;
    }
    return false;
  }
  struct stat status;
  if (fstat(descriptor_, &status) != 0 || S_ISDIR(status.st_mode)) {
    LOG(ERROR) << "Open " << path << ": it is a folder";
    Close();
    return false;
  }
  failed_ = false;
  return true;
}

int64_t File::size() const {
  struct stat status;
  return descriptor_ >= 0 && fstat(descriptor_, &status) == 0 ? status.st_size : -1;
}

int64_t File::ReadAt(int64_t offset, void* data, int64_t size) {
  int64_t done = 0;
  while (done < size) {
    const ssize_t count = pread(descriptor_, static_cast<char*>(data) + done, size - done, offset + done);
    if (count == 0) break;
    if (count < 0) {
      if (errno == EINTR) continue;
      PLOG(ERROR) << "Read " << path_;
      return -1;
    }
    done += count;
  }
  return done;
}

bool File::Write(std::string_view data) {
  return WriteAll(-1, data);
}

bool File::WriteAt(int64_t offset, std::string_view data) {
  if (offset < 0 || append_) {  // the system appends whatever the offset says
    LOG(ERROR) << "Write " << path_ << " at " << offset << (append_ ? ": open for appending" : "");
    failed_ = true;
    return false;
  }
  return WriteAll(offset, data);
}

bool File::WriteAll(int64_t offset, std::string_view data) {
  while (!data.empty()) {
    const ssize_t count = offset < 0 ? write(descriptor_, data.data(), data.size())
                                     : pwrite(descriptor_, data.data(), data.size(), offset);
    if (count < 0) {
      if (errno == EINTR) continue;
      PLOG(ERROR) << "Write " << path_;
      failed_ = true;
      return false;
    }
    data.remove_prefix(count);
    if (offset >= 0) offset += count;
  }
  return true;
}

bool File::Close(bool sync) {
  if (descriptor_ < 0) return !failed_;
  if (sync && fsync(descriptor_) != 0) {
    PLOG(ERROR) << "Sync " << path_;
    failed_ = true;
  }
  // Network file systems report a failed write only here.
  if (close(descriptor_) != 0 && errno != EINTR) {
    PLOG(ERROR) << "Close " << path_;
    failed_ = true;
  }
  descriptor_ = -1;
  return !failed_;
}

std::shared_ptr<const MappedFile> MappedFile::Open(const std::string& path) {
  const int descriptor = open(path.c_str(), O_RDONLY | O_CLOEXEC | O_NONBLOCK);
  struct stat status = {};
  void* data = MAP_FAILED;
  if (descriptor >= 0 && fstat(descriptor, &status) == 0) {
    const bool empty = S_ISREG(status.st_mode) && status.st_size == 0;  // cannot be mapped
    data = empty ? nullptr : mmap(nullptr, status.st_size, PROT_READ, MAP_SHARED, descriptor, 0);
  }
  if (data == MAP_FAILED) PLOG(ERROR) << "Map " << path;
  if (descriptor >= 0) close(descriptor);
  if (data == MAP_FAILED) return nullptr;
  return std::shared_ptr<const MappedFile>(
      new MappedFile({static_cast<const char*>(data), static_cast<size_t>(status.st_size)}));
}

MappedFile::~MappedFile() {
  if (!data_.empty()) munmap(const_cast<char*>(data_.data()), data_.size());
}

}  // namespace platform
