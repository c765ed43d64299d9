#pragma once

#include <cstdint>
#include <string>

#include "tests/engine/import/old_client.h"

namespace test {

// One mail in an index of the earlier product.
struct OldEntry {
  int32_t sent = 1000, received = 1000;
  uint8_t blocks = 1, deleted = 0, starred = 0, flags = 0, high_flags = 0;
  uint64_t offset = 0;
  int32_t size = 0;
  std::string uid, title = "title";
  int32_t trailer = 1;
  int id = -1;  // another than the right one

  std::string Format(int block) const {
    std::string data(0x50, '\0');
    Put(&data, 0, id == -1 ? block : id);
    Put(&data, 0x08, sent);
    Put(&data, 0x0C, received);
    Put(&data, 0x10, deleted);
    Put(&data, 0x11, blocks);
    Put(&data, 0x13, starred);
    Put(&data, 0x15, flags);
    Put(&data, 0x16, offset);
    Put(&data, 0x1E, size);
    Put(&data, 0x2E, int64_t{size});
    Put(&data, 0x3A, trailer);
    Put(&data, 0x3E, high_flags);
    for (const std::string& text : {title, std::string("b"), std::string()}) data += Utf16(text);
    data += std::string("\3\0\0\0xyz", 7);
    if (trailer == 1) data += Utf16(uid);
    data.resize(512 * blocks);
    return data;
  }
};

// The two files of a folder there.
class OldFolder {
 public:
  explicit OldFolder(std::string path) : path_(std::move(path)) {}
  ~OldFolder() {
    WriteText(path_ + ".indx", index_);
    WriteText(path_ + ".mbox", messages_);
  }
  void Add(const std::string& message, OldEntry entry = {}) {
    entry.offset += messages_.size();
    entry.size = static_cast<int32_t>(message.size());
    messages_ += message;
    index_ += entry.Format(static_cast<int>((index_.size() - 128) / 512));
  }
  std::string& index() { return index_; }

 private:
  const std::string path_;
  std::string index_ = std::string(128, '\0'), messages_;
};

}  // namespace test
