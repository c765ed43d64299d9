#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <string>

#include "protocol/base/error_code.h"
#include "protocol/mime/message_builder.h"

namespace mail {

// The bytes of a message on their way to a server, with CR LF at every line end.
class MessageSource {
 public:
  static std::unique_ptr<MessageSource> FromText(std::shared_ptr<const std::string> text);
  // Null: unreadable. A file that shrinks afterwards fails the read.
  static std::unique_ptr<MessageSource> FromFile(const std::string& path);
  // Built into memory up to 8 MB, beyond that into a file of the temporary folder, removed with the source. Null: see
  // error, which is `not_built` when the mail cannot be written as a message.
  static std::unique_ptr<MessageSource> FromMail(const entity::Mail& mail, const mime::BuildOptions& options,
                                                 ErrorCode not_built, ErrorCode* error);
  virtual ~MessageSource() = default;

  uint64_t size() const { return size_; }         // as Read gives it
  ptrdiff_t Read(char* buffer, size_t capacity);  // at least 2 bytes; 0 at the end, -1 on failure
  void Rewind();
  bool has_8bit() const { return has_8bit_; }

 protected:
  // The bytes as they are stored; fewer only at the end, -1 on failure.
  virtual ptrdiff_t ReadAt(uint64_t offset, char* buffer, size_t capacity) = 0;
  bool Measure();  // once, by the maker. False: unreadable

 private:
  uint64_t size_ = 0, stored_size_ = 0, offset_ = 0, given_ = 0;
  bool has_8bit_ = false, mends_ = false;  // mends_: some lines do not end in CR LF
  char last_ = 0;
};

}  // namespace mail
