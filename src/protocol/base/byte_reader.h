#pragma once

#include <cstddef>
#include <functional>
#include <string_view>
#include <vector>

namespace mail {

// The bytes of a server, taken from the connection in large pieces.
class ByteReader {
 public:
  // Fills the buffer, like platform::BlockingStream::Read: 0 or less is the end.
  using Source = std::function<ptrdiff_t(char* buffer, size_t size)>;
  explicit ByteReader(Source source) : source_(std::move(source)), buffer_(64 * 1024) {}
  ByteReader(const ByteReader&) = delete;

  // What is here, at least one byte; empty: the connection is lost.
  std::string_view Look() { return at_ < end_ || Fill() ? std::string_view(at_, end_ - at_) : std::string_view(); }
  int LookAtByte() { return at_ < end_ || Fill() ? static_cast<unsigned char>(*at_) : -1; }
  void Skip(size_t size) { at_ += size; }
  bool HasBuffered() const { return at_ < end_; }

 private:
  bool Fill() {
    const ptrdiff_t size = source_(buffer_.data(), buffer_.size());
    at_ = buffer_.data();
    end_ = at_ + (size > 0 ? size : 0);
    return size > 0;
  }

  const Source source_;
  std::vector<char> buffer_;
  const char* at_ = nullptr;
  const char* end_ = nullptr;
};

}  // namespace mail
