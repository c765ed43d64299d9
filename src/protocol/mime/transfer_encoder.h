#pragma once

#include <functional>
#include <string_view>

#include "protocol/mime/transfer_encoding.h"

namespace mime {

// False: stop.
using Sink = std::function<bool(std::string_view piece)>;

// How a text travels best: as it is, when every server can carry it.
TransferEncoding ChooseTextEncoding(std::string_view text);

// A text as SevenBit, QuotedPrintable or Base64, without a line end behind it. Its line ends become CR LF. False: the
// sink stopped.
bool EncodeText(std::string_view text, TransferEncoding encoding, const Sink& sink);

// Bytes that come in pieces, as Base64.
class Base64Writer {
 public:
  explicit Base64Writer(const Sink& sink) : sink_(sink) {}
  bool Write(std::string_view piece);
  bool Finish();

 private:
  bool WriteLines(std::string_view bytes);

  const Sink& sink_;
  std::string rest_;  // less than a line
  bool begun_ = false;
};

}  // namespace mime
