#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>

#include "platform/files/file.h"

namespace migration {

// What the earlier product's index of a folder says of one mail.
struct IndexEntry {
  enum Flag : uint32_t { kRead = 1, kReplied = 2, kForwarded = 0x40, kNotHere = 0x20000 };

  int32_t id = 0;
  bool damaged = false;                    // anything else may be wrong, too
  bool cut = false;                        // the end of its message is gone
  int32_t sentTime = 0, receivedTime = 0;  // seconds
  int32_t blockCount = 0;
  bool starred = false, deleted = false;
  uint32_t flags = 0;
  static constexpr uint64_t kNowhere = UINT64_MAX;
  uint64_t mboxOffset = 0;  // see MboxFile
  int32_t mboxSize = 0, abstractSize = 0;
  int64_t storedSize = 0;
  std::string title;  // the first text, in UTF-16
  std::string uid;    // of the server; "" for none
};

// The index of a folder, ".indx": a header of 128 bytes, and then blocks of 512. An entry has one or more, and begins
// with the number of its first one. What is damaged is skipped, block by block. Any thread, one at a time.
class IndexFile {
 public:
  bool Init(const std::string& path);
  void ScanBegin();
  // False at the end. A damaged place counts as deleted, and has no blocks.
  bool Next(IndexEntry* entry);
  void ScanEnd();

 private:
  bool ReadEntry(int64_t block, IndexEntry* entry);
  std::string_view Read(int64_t offset, size_t size);  // empty: there is not so much

  platform::File file_;
  std::string buffer_;  // a piece of the file
  int64_t buffer_offset_ = 0;
  int64_t offset_ = 0;
  int64_t end_ = 0;  // of what was ever used
  int read_ = 0, skipped_ = 0;
};

}  // namespace migration
