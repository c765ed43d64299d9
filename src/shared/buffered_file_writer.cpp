/*
 * Gathers small pieces in buffer_ and writes it out before a piece that no longer fits, so the
 * bytes keep their order. Close must come last, since destruction does not write what is still
 * buffered.
 */
#include "shared/buffered_file_writer.h"

#include "platform/base/log.h"
#include "platform/files/files.h"
#include "platform/files/path.h"

namespace shared {

bool BufferedFileWriter::Initialize(const std::string& path) {
  ok_ = false;
  if (!platform::CreateFolder(platform::FolderOf(path))) {
    LOG(ERROR) << "Initialize: Create directory failed";
    return false;
  }
  return ok_ = open_ = file_.Open(path, platform::File::kCreate);
}

bool BufferedFileWriter::Write(std::string_view data) {
  if (!Fits(data) && !Flush()) return false;
  // With a capacity of 10, a piece of 9 bytes fits the emptied buffer; one of 10 goes straight to
  // the file.
  if (Fits(data)) {
    buffer_ += data;
    return true;
  }
  return ok_ = file_.Write(data);
}

bool BufferedFileWriter::Flush() {
  if (buffer_.empty()) return ok_;
  ok_ = file_.Write(buffer_);
  buffer_.clear();
  return ok_;
}

bool BufferedFileWriter::Close() {
  if (!open_) return ok_;
  open_ = false;
  if (ok_) Flush();
  // What the system still held back may fail here.
  const bool closed = file_.Close();
  return ok_ = ok_ && closed;
}

}  // namespace shared
