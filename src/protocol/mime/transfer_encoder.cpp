/*
 * Writes text or bytes in a form that mail servers can carry. ChooseTextEncoding weighs a text;
 * EncodeText goes through it line by line and makes the line ends CR LF before it turns the whole
 * into Base64. Base64Writer holds back what does not fill a line until more comes or Finish is
 * called. It keeps only a reference to its sink, which must outlive it.
 */
#include "protocol/mime/transfer_encoder.h"

#include <algorithm>

#include "platform/crypto/crypto.h"

namespace mime {
namespace {

// 57 bytes are 19 groups of three, and 19 * 4 = 76 characters, so a full line needs no padding.
constexpr size_t kBytesInLine = 57, kLongestLine = 76, kLongestPlainLine = 998;

struct Line {
  std::string_view text;
  size_t next = 0;
  bool ended = false;  // by LF or CR LF
};

// A text that ends with a line end gives no empty line behind it: next is then its size, and the
// callers' loops stop.
Line ReadLine(std::string_view text, size_t at) {
  const size_t end = text.find('\n', at);
  if (end == text.npos) return {text.substr(at), text.size(), false};
  std::string_view line = text.substr(at, end - at);
  if (line.ends_with('\r')) line.remove_suffix(1);
  return {line, end + 1, true};
}

std::string QuoteLine(std::string_view line) {
  std::string result;
  size_t width = 0;
  for (size_t i = 0; i < line.size(); ++i) {
    const char c = line[i];
    const bool blank = c == ' ' || c == '\t';
    const bool plain = blank ? i + 1 < line.size() : c > ' ' && c < 0x7F && c != '=';
    const size_t size = plain ? 1 : 3;
    // Leaves room for the "=" of the soft break: behind 73 characters a coded byte would make 76,
    // so the line is broken first.
    if (width + size >= kLongestLine) {
      result += "=\r\n";
      width = 0;
    }
    width += size;
    if (plain) {
      result += c;
    } else {
      result += '=';
      result += platform::crypto::ToHex({&c, 1}, true);
    }
  }
  return result;
}

}  // namespace

TransferEncoding ChooseTextEncoding(std::string_view text) {
  const auto high = static_cast<size_t>(std::ranges::count_if(text, [](char c) { return c & 0x80; }));
  // This is where both are equally long, line breaks aside: 600 bytes with 100 high ones take 600
  // + 2 * 100 = 800 characters quoted and 600 / 3 * 4 = 800 in Base64.
  if (high * 6 >= text.size() && high > 0) return TransferEncoding::Base64;
  if (text.find('\0') != text.npos) return TransferEncoding::Base64;  // UTF-16, whose line ends are none
  if (high > 0) return TransferEncoding::QuotedPrintable;
  for (size_t at = 0; at < text.size();) {
    const Line line = ReadLine(text, at);
    if (line.text.size() > kLongestPlainLine || line.text.find('\r') != line.text.npos) {
      return TransferEncoding::QuotedPrintable;
    }
    at = line.next;
  }
  return TransferEncoding::SevenBit;
}

bool EncodeText(std::string_view text, TransferEncoding encoding, const Sink& sink) {
  if (encoding == TransferEncoding::Base64 && text.find('\0') != text.npos) {  // nor has UTF-16 such lines
    Base64Writer writer(sink);
    return writer.Write(text) && writer.Finish();
  }
  std::string encoded;
  for (size_t at = 0; at < text.size();) {
    const Line line = ReadLine(text, at);
    if (encoding == TransferEncoding::QuotedPrintable) {
      encoded += QuoteLine(line.text);
    } else {
      encoded += line.text;
    }
    if (line.ended) encoded += "\r\n";
    at = line.next;
  }
  if (encoding != TransferEncoding::Base64) return sink(encoded);
  Base64Writer writer(sink);
  return writer.Write(encoded) && writer.Finish();
}

bool Base64Writer::Write(std::string_view piece) {
  if (!rest_.empty()) {
    // If 50 bytes wait and 100 come, 7 fill the line; of the other 93 one line of 57 is written
    // and 36 wait.
    const size_t missing = std::min(kBytesInLine - rest_.size(), piece.size());
    rest_ += piece.substr(0, missing);
    piece.remove_prefix(missing);
    if (rest_.size() < kBytesInLine) return true;
    if (!WriteLines(rest_)) return false;
    rest_.clear();
  }
  const size_t whole = piece.size() / kBytesInLine * kBytesInLine;
  rest_ = piece.substr(whole);
  return whole == 0 || WriteLines(piece.substr(0, whole));
}

bool Base64Writer::Finish() {
  const bool written = rest_.empty() || WriteLines(rest_);
  rest_.clear();
  return written;
}

// Needs whole lines in each call but the last, or padding would land in the middle. The line end
// goes before a line, not behind it, so that none stands at the very end.
bool Base64Writer::WriteLines(std::string_view bytes) {
  constexpr size_t kAtOnce = kBytesInLine * 1024;
  for (size_t at = 0; at < bytes.size(); at += kAtOnce) {
    const std::string encoded = platform::crypto::Base64Encode(bytes.substr(at, kAtOnce));
    std::string lines;
    lines.reserve(encoded.size() + encoded.size() / 30);
    for (size_t line = 0; line < encoded.size(); line += kLongestLine) {
      if (begun_) lines += "\r\n";
      lines.append(encoded, line, kLongestLine);
      begun_ = true;
    }
    if (!sink_(lines)) return false;
  }
  return true;
}

}  // namespace mime
