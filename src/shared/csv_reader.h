#pragma once

#include <string>
#include <vector>

namespace shared {

// Address books that other programs wrote: records of fields between commas, semicolons or tabs, whichever the first
// record has most of; in UTF-8, UTF-16 or any older charset. A field in quotes may hold them and line ends, and "" for
// a quote; a quote elsewhere is a letter like others.
class CsvReader {
 public:
  bool Init(const std::string& path);  // false: it cannot be read, or is far too large for an address book
  bool ReadFirst(std::vector<std::string>* fields);
  bool ReadNext(std::vector<std::string>* fields);  // false: that was the last one
  bool IsEnd() const { return position_ >= text_.size(); }

 private:
  bool Closes(size_t quote) const;

  std::string text_;
  size_t position_ = 0;
  bool has_open_quote_ = false;  // from here on no field in quotes ends
  char separator_ = ',';
};

}  // namespace shared
