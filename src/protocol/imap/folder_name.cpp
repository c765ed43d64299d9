/*
 * Turns folder names into modified UTF-7 and back. Encoding copies printable ASCII and hands each
 * other run to a RunWriter, which emits UTF-16 units as Base64 digits between '&' and '-'.
 * Decoding cuts out these runs and gives them to DecodeRun, which refuses what is not well formed.
 */
#include "protocol/imap/folder_name.h"

#include <cstdint>

#include "shared/utf8.h"

namespace mail {
namespace {

constexpr std::string_view kDigits = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+,";

bool IsPrintable(char c) {
  return c >= ' ' && c < 0x7F;
}

// The UTF-16 units of a run as Base64 without padding.
class RunWriter {
 public:
  explicit RunWriter(std::string* out) : out_(out) {}
  void Add(char32_t character) {
    if (character >= 0x10000) {
      // A character above 0xFFFF takes two units: U+1F600 gives 0xD83D, then 0xDE00.
      AddUnit(0xD800 + ((character - 0x10000) >> 10));
      character = 0xDC00 + ((character - 0x10000) & 0x3FF);
    }
    AddUnit(character);
  }
  void Finish() {
    // Pads the last digit with zero bits. For "é", 0x00E9, two digits leave 1001, which becomes
    // 100100, so the run is "AOk".
    if (count_ > 0) *out_ += kDigits[(bits_ << (6 - count_)) & 63];
  }

 private:
  void AddUnit(uint32_t unit) {
    bits_ = bits_ << 16 | unit;
    // At most 4 bits wait from one unit to the next, so 20 at most count here. Older bits in bits_
    // are already written, and the mask hides them.
    for (count_ += 16; count_ >= 6; count_ -= 6) *out_ += kDigits[(bits_ >> (count_ - 6)) & 63];
  }

  std::string* const out_;
  uint32_t bits_ = 0;
  int count_ = 0;  // of the bits that are not written yet
};

// False: a letter that is no digit, or half a character.
bool DecodeRun(std::string_view run, std::string* out) {
  uint32_t bits = 0, high = 0;
  int count = 0;
  for (const char c : run) {
    const size_t digit = kDigits.find(c);
    if (digit == kDigits.npos) return false;
    bits = bits << 6 | static_cast<uint32_t>(digit);
    count += 6;
    if (count < 16) continue;
    count -= 16;
    const uint32_t unit = (bits >> count) & 0xFFFF;
    const bool is_high = unit >= 0xD800 && unit < 0xDC00, is_low = unit >= 0xDC00 && unit < 0xE000;
    // A low half must follow a high half directly, and nothing else may.
    if (is_low != (high != 0)) return false;
    if (is_high) {
      high = unit;
      continue;
    }
    shared::AppendCharacter(is_low ? 0x10000 + ((high - 0xD800) << 10) + (unit - 0xDC00) : unit, out);
    high = 0;
  }
  // Fewer than 6 bits may remain, all zero; otherwise there was a digit too many or stray bits.
  return high == 0 && count < 6 && (bits & ((1u << count) - 1)) == 0;
}

bool Decode(std::string_view name, std::string* out) {
  for (size_t i = 0; i < name.size(); ++i) {
    if (static_cast<unsigned char>(name[i]) >= 0x80) return false;
    if (name[i] != '&') {
      *out += name[i];
      continue;
    }
    // '-' is no digit here, so the first one ends the run. An empty run, "&-", stands for '&'.
    const size_t end = name.find('-', i);
    if (end == name.npos) return false;
    if (end == i + 1) {
      *out += '&';
    } else if (!DecodeRun(name.substr(i + 1, end - i - 1), out)) {
      return false;
    }
    i = end;
  }
  return true;
}

}  // namespace

bool EncodeIMAPFolderName(std::string_view name, std::string* out) {
  out->clear();
  if (!shared::IsUtf8(name)) return false;
  for (size_t i = 0; i < name.size();) {
    if (IsPrintable(name[i])) {
      *out += name[i];
      if (name[i++] == '&') *out += '-';
      continue;
    }
    *out += '&';
    RunWriter run(out);
    while (i < name.size() && !IsPrintable(name[i])) run.Add(shared::NextCharacter(name, &i));
    run.Finish();
    *out += '-';
  }
  return true;
}

bool DecodeIMAPFolderName(std::string_view name, std::string* out) {
  std::string text;
  // Decodes into a separate string, so that a failure halfway leaves no partial name in *out.
  const bool valid = Decode(name, &text);
  *out = valid ? std::move(text) : std::string(name);
  return valid;
}

}  // namespace mail
