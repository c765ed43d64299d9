#pragma once

#include <functional>
#include <string>
#include <string_view>

#include "protocol/base/byte_reader.h"

namespace mail {

// Answers of POP3 and SMTP.
class LineReader {
 public:
  explicit LineReader(ByteReader::Source source) : bytes_(std::move(source)) {}

  bool ReadLine(std::string* line);  // without its end; false: connection lost, or more than 64 KB
  // Up to the line ".", with doubled dots undone; lines of any length. False: connection lost, or the sink stopped.
  bool ReadData(const std::function<bool(std::string_view piece)>& sink);
  bool HasBuffered() const { return bytes_.HasBuffered(); }

 private:
  ByteReader bytes_;
};

}  // namespace mail
