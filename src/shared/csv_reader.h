#pragma once

#include <string>
#include <vector>

namespace shared {

// Address books that other programs wrote: records of fields between commas, semicolons or tabs, whichever the first
// record has most of; in UTF-8, UTF-16 or any older charset. A field in quotes may hold them and line ends, and "" for
// a quote; a quote elsewhere, or one that nothing closes, is a letter like others.
class CsvReader {
 public:
  bool Init(const std::string& path);  // false: it cannot be read, or is far too large for an address book
  bool ReadFirst(std::vector<std::string>* fields);
  bool ReadNext(std::vector<std::string>* fields);  // false: that was the last one
  bool IsEnd() const { return position_ >= text_.size(); }

 private:
  bool Closes(size_t quote) const;
  bool BeginsField(size_t quote) const;
  size_t FindEnd(size_t open);  // of the field that begins with this quote; npos: it never ends

  std::string text_;
  size_t position_ = 0;
  size_t searched_ = 0;  // up to here, in vain, for the end of a field
  char separator_ = ',';
};

}  // namespace shared
