#pragma once

#include <memory>
#include <string>
#include <string_view>

namespace mime {

enum class TransferEncoding : int {
  UUEncode = -1,
  SevenBit = 0,
  EightBit = 1,
  Binary = 2,
  Base64 = 3,
  QuotedPrintable = 4,
  Other = 5
};

TransferEncoding ParseTransferEncoding(std::string_view name);  // any letter case, "7-bit" and "x-uue" too
const char* TransferEncodingName(TransferEncoding encoding);    // "" for Other

// Undoes an encoding piece by piece. Never fails: what is not valid is skipped or copied.
class TransferDecoder {
 public:
  explicit TransferDecoder(TransferEncoding encoding);
  ~TransferDecoder();
  void Feed(std::string_view piece, std::string* out);  // appends
  void Finish(std::string* out);

  class Decoder;

 private:
  const std::unique_ptr<Decoder> decoder_;
};

// A whole text at once.
std::string DecodeTransfer(std::string_view text, TransferEncoding encoding);
std::string DecodePercents(std::string_view text);  // "%20" is a blank

}  // namespace mime

namespace mail {
using mime::ParseTransferEncoding;
}
