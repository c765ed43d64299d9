/*
 * Turns transfer-encoded text back into bytes while it comes in pieces of any size.
 * TransferDecoder holds one Decoder, chosen by the encoding. Feed appends what is certain and
 * keeps an unfinished group, escape or line for the next piece; Finish settles what is left, so it
 * has to follow the last piece. DecodeTransfer runs this sequence on a whole text, while
 * DecodePercents works without a decoder.
 */
#include "protocol/mime/transfer_encoding.h"

#include <algorithm>
#include <array>
#include <cstdint>
#include <cstring>
#include <utility>

#include "platform/base/ascii.h"
#include "shared/text.h"

namespace mime {

// Serves by itself for 7bit, 8bit, binary and unknown encodings, whose text is copied as it is.
class TransferDecoder::Decoder {
 public:
  virtual ~Decoder() = default;
  virtual void Feed(std::string_view piece, std::string* out) { *out += piece; }
  virtual void Finish(std::string* out) {}
};

namespace {

using Decoder = TransferDecoder::Decoder;

// Lets write fill up to `most` bytes behind the text; it gives the end of what it wrote.
template <class Write>
void AppendUpTo(size_t most, std::string* out, Write write) {
  // The limit is a hard one, as write gets a bare pointer: a caller must reckon the longest output
  // from its input and from what it still holds.
  const size_t before = out->size();
  out->resize_and_overwrite(before + most, [&](char* data, size_t) { return write(data + before) - data; });
}

// For each place in a group of four: the character's bits where they end up, or kForeign.
constexpr uint32_t kForeign = 1u << 31;
using Table = std::array<uint32_t, 256>;
// Each place gives six bits: "TWFu" is 19 << 18 | 22 << 12 | 5 << 6 | 46 = 0x4D616E, "Man". A
// group needs only 24 bits, so one test of bit 31 after the OR finds a foreign character in any of
// the four places.
constexpr std::array<Table, 4> kBase64 = [] {
  constexpr std::string_view kAlphabet = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";
  std::array<Table, 4> tables;
  for (int place = 0; place < 4; ++place) {
    tables[place].fill(kForeign);
    for (uint32_t i = 0; i < 64; ++i) tables[place][static_cast<uint8_t>(kAlphabet[i])] = i << (18 - 6 * place);
  }
  return tables;
}();

class Base64Decoder final : public Decoder {
 public:
  void Feed(std::string_view piece, std::string* out) override {
    // Three bytes for each four characters, and for what is left of the piece before.
    const size_t most = (line_.size() + piece.size()) / 4 * 3 + 6;
    AppendUpTo(most, out, [&](char* to) { return Decode(piece, to); });
  }
  void Finish(std::string* out) override {
    // EndLine comes first, as a last line without a line end may still be a valid one; it can
    // leave a group open, which EndGroup then closes.
    AppendUpTo(line_.size() + 2, out, [this](char* to) { return EndGroup(EndLine(to)); });
  }

 private:
  char* Decode(std::string_view piece, char* to) {
    const auto* from = reinterpret_cast<const uint8_t*>(piece.data());
    const uint8_t* const end = from + piece.size();
    while (from < end) {
      // Nothing of this object is looked at in between: what is written to `to` might have changed it.
      for (const bool whole = count_ == 0 && !padded_; whole && end - from >= 4; from += 4) {
        const uint32_t bits = kBase64[0][from[0]] | kBase64[1][from[1]] | kBase64[2][from[2]] | kBase64[3][from[3]];
        // A line end, padding or stray character goes to the slow path below, which takes one
        // character at a time. The fast path resumes once no group is open.
        if (bits & kForeign) break;
        to = Put(bits, 3, to);
      }
      if (from < end) to = padded_ ? TakeBehindPadding(*from++, to) : TakeOne(*from++, to);
    }
    return to;
  }

  char* TakeOne(uint8_t c, char* to) {
    if (c == '=') {
      // "TQ==" gets here with two characters and gives one byte, "M"; its second "=" is then
      // skipped as part of the padding. With fewer than two characters the group is dropped and
      // reading goes on as before.
      padded_ = count_ > 1;
      return EndGroup(to);
    }
    const uint32_t bits = kBase64[count_][c];
    if (bits & kForeign) return to;
    group_ |= bits;
    if (++count_ < 4) return to;
    return EndGroup(to);
  }

  char* EndGroup(char* to) {
    // Two characters hold one whole byte and three hold two. A single one has only six bits and
    // gives nothing.
    if (count_ > 1) to = Put(group_, count_ - 1, to);
    group_ = count_ = 0;
    return to;
  }

  // Another text may follow, but also the footer of a mailing list: only a whole line of Base64 counts.
  char* TakeBehindPadding(uint8_t c, char* to) {
    if (c != '\n') {
      if (c != '=' || !line_.empty()) line_ += static_cast<char>(c);
      return to;
    }
    return EndLine(to);
  }

  char* EndLine(char* to) {
    // line_ is emptied first, since decoding this line may meet another padding and fill it again.
    const std::string line(shared::TrimAscii(std::exchange(line_, {})));
    const auto is_valid = [](char c) { return c == '=' || !(kBase64[0][static_cast<uint8_t>(c)] & kForeign); };
    // "Unsubscribe" has 11 characters and is dropped. padded_ then stays set, so that the next
    // line is tested too.
    if (line.empty() || line.size() % 4 != 0 || !std::ranges::all_of(line, is_valid)) return to;
    padded_ = false;
    to = Decode(line, to);
    return to;
  }

  static char* Put(uint32_t bits, int bytes, char* to) {
    for (int i = 0; i < bytes; ++i) *to++ = static_cast<char>(bits >> (16 - 8 * i));
    return to;
  }

  uint32_t group_ = 0;
  int count_ = 0;  // characters in it
  bool padded_ = false;
  std::string line_;  // behind a padding
};

int HexDigit(char c) {
  if (c >= '0' && c <= '9') return c - '0';
  c = platform::ToLowerAscii(c);
  return c >= 'a' && c <= 'f' ? c - 'a' + 10 : -1;
}

class QuotedPrintableDecoder final : public Decoder {
 public:
  void Feed(std::string_view piece, std::string* out) override {
    std::string joined;
    // joined is a separate copy, because piece still looks into it when rest_ is written again
    // below.
    if (!rest_.empty()) piece = joined = rest_.append(piece);
    AppendUpTo(piece.size(), out, [&](char* to) { return Decode(&piece, to); });
    rest_ = std::string(piece);
  }
  void Finish(std::string* out) override {
    // A lone "=" at the end is a soft break. An unfinished "=4" is no escape and is copied.
    if (shared::TrimAscii(rest_) != "=") *out += rest_;
    rest_.clear();
  }

 private:
  // Leaves an unfinished "=…" in the piece.
  static char* Decode(std::string_view* piece, char* to) {
    while (!piece->empty()) {
      const size_t plain = std::min(piece->find('='), piece->size());
      memcpy(to, piece->data(), plain);
      to += plain;
      piece->remove_prefix(plain);
      if (piece->empty()) break;

      if (piece->size() > 2) {
        const int high = HexDigit((*piece)[1]), low = HexDigit((*piece)[2]);
        if (high >= 0 && low >= 0) {
          *to++ = static_cast<char>(high * 16 + low);
          piece->remove_prefix(3);
          continue;
        }
      } else if (piece->size() == 1 || HexDigit((*piece)[1]) >= 0) {
        // "=" or "=C" at the end of a piece may go on as "=C3", which gives 12 * 16 + 3 = 195, so
        // it waits in rest_.
        break;
      }
      if (!SkipSoftBreak(piece)) {
        // Blanks alone may still turn out to be a soft break, but fewer than 1000 bytes are held
        // back for that. Otherwise the "=" is copied as a character.
        if (piece->size() < kLongestBreak && piece->find_first_not_of(" \t\r", 1) == piece->npos) break;
        *to++ = '=';
        piece->remove_prefix(1);
      }
    }
    return to;
  }

  // "=" at a line's end, also with blanks behind it, as some relays leave them.
  static bool SkipSoftBreak(std::string_view* piece) {
    const size_t end = piece->substr(0, kLongestBreak).find_first_not_of(" \t\r", 1);
    if (end == piece->npos || (*piece)[end] != '\n') return false;
    piece->remove_prefix(end + 1);
    return true;
  }

  static constexpr size_t kLongestBreak = 1000;
  std::string rest_;
};

class UUDecoder final : public Decoder {
 public:
  void Feed(std::string_view piece, std::string* out) override {
    // What was kept holds no line end, so the search starts behind it.
    size_t at = 0, searched = rest_.size();
    rest_ += piece;
    for (size_t end; IsLooking() && (end = rest_.find('\n', searched)) != rest_.npos; at = searched = end + 1) {
      TakeLine(std::string_view(rest_).substr(at, end - at), out);
    }
    rest_.erase(0, at);
    // Once the search for a file is given up, everything goes out unchanged. After the "end" line
    // the rest is dropped.
    if (state_ == kNeverBegan) *out += rest_;
    if (!IsLooking()) rest_.clear();
  }
  void Finish(std::string* out) override {
    if (!rest_.empty()) TakeLine(rest_, out);
    if (state_ == kBefore) *out += before_;
    rest_.clear();
    state_ = kEnded;
  }

 private:
  bool IsLooking() const { return state_ == kBefore || state_ == kFile; }  // at each line

  void TakeLine(std::string_view line, std::string* out) {
    if (line.ends_with('\r')) line.remove_suffix(1);
    if (state_ == kBefore) return LookForBegin(line, out);
    if (line == "end") {
      state_ = kEnded;
      return;
    }
    if (line.empty()) return;
    // The first character counts the bytes: in "#0V%T" the "#" is 3, and 16, 54, 5 and 52 join to
    // 0x436174, "Cat". A "`" counts 0, so such a line gives nothing.
    size_t bytes = Bits(line[0]);
    for (size_t at = 1; bytes > 0 && at < line.size(); at += 4) {
      uint32_t group = 0;  // blanks at the end of a line get lost on the way
      for (size_t i = at; i < at + 4; ++i) group = group << 6 | (i < line.size() ? Bits(line[i]) : 0);
      for (int shift = 16; shift >= 0 && bytes > 0; shift -= 8, --bytes) *out += static_cast<char>(group >> shift);
    }
  }

  // What stands before the file is no part of it, unless there is none.
  void LookForBegin(std::string_view line, std::string* out) {
    // The text is held back until this much has come without a "begin " line; from then on it
    // passes as not encoded.
    constexpr size_t kEnough = 64 * 1024;
    if (line.starts_with("begin ")) {
      state_ = kFile;
      return;
    }
    before_.append(line) += "\r\n";
    if (before_.size() < kEnough) return;
    *out += before_;
    state_ = kNeverBegan;
  }

  static uint32_t Bits(char c) { return (static_cast<uint8_t>(c) - 32u) & 63; }

  enum { kBefore, kNeverBegan, kFile, kEnded } state_ = kBefore;
  std::string rest_, before_;
};

struct Name {
  const char* name;
  TransferEncoding encoding;
};
// The first of each is the proper one.
constexpr Name kNames[] = {
    {"7bit", TransferEncoding::SevenBit},       {"7-bit", TransferEncoding::SevenBit},
    {"8bit", TransferEncoding::EightBit},       {"8-bit", TransferEncoding::EightBit},
    {"binary", TransferEncoding::Binary},       {"base64", TransferEncoding::Base64},
    {"base-64", TransferEncoding::Base64},      {"quoted-printable", TransferEncoding::QuotedPrintable},
    {"x-uuencode", TransferEncoding::UUEncode}, {"uuencode", TransferEncoding::UUEncode},
    {"x-uue", TransferEncoding::UUEncode},
};

std::unique_ptr<Decoder> MakeDecoder(TransferEncoding encoding) {
  switch (encoding) {
    case TransferEncoding::Base64:
      return std::make_unique<Base64Decoder>();
    case TransferEncoding::QuotedPrintable:
      return std::make_unique<QuotedPrintableDecoder>();
    case TransferEncoding::UUEncode:
      return std::make_unique<UUDecoder>();
    default:
      return std::make_unique<Decoder>();
  }
}

}  // namespace

TransferEncoding ParseTransferEncoding(std::string_view name) {
  // Parameters behind ";" do not count. An empty name means 7bit, which is the default in MIME.
  name = shared::TrimAscii(name.substr(0, name.find(';')));
  for (const Name& known : kNames) {
    if (platform::EqualsIgnoringCase(known.name, name)) return known.encoding;
  }
  return name.empty() ? TransferEncoding::SevenBit : TransferEncoding::Other;
}

const char* TransferEncodingName(TransferEncoding encoding) {
  for (const Name& known : kNames) {
    if (known.encoding == encoding) return known.name;
  }
  return "";
}

TransferDecoder::TransferDecoder(TransferEncoding encoding) : decoder_(MakeDecoder(encoding)) {}
// Stands here because the header only declares Decoder, and unique_ptr needs the complete class to
// delete it.
TransferDecoder::~TransferDecoder() = default;

void TransferDecoder::Feed(std::string_view piece, std::string* out) {
  decoder_->Feed(piece, out);
}

void TransferDecoder::Finish(std::string* out) {
  decoder_->Finish(out);
}

std::string DecodeTransfer(std::string_view text, TransferEncoding encoding) {
  std::string decoded;
  TransferDecoder decoder(encoding);
  decoder.Feed(text, &decoded);
  decoder.Finish(&decoded);
  return decoded;
}

std::string DecodePercents(std::string_view text) {
  std::string result;
  for (size_t i = 0; i < text.size(); ++i) {
    // "%2" at the end is copied as it is, and "%%41" becomes "%A", since the first "%" has no
    // digit behind it.
    const bool has_digits = text[i] == '%' && i + 2 < text.size();
    const int high = has_digits ? HexDigit(text[i + 1]) : -1, low = has_digits ? HexDigit(text[i + 2]) : -1;
    if (high >= 0 && low >= 0) {
      result += static_cast<char>(high * 16 + low);
      i += 2;
    } else {
      result += text[i];
    }
  }
  return result;
}

}  // namespace mime
