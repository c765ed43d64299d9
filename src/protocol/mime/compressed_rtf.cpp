/*
 * Unpacks RTF with a sliding window: behind a header of 16 bytes come single bytes and references
 * to text that was written before or belongs to the dictionary. Each byte of the result also goes
 * into the window, so later references can find it.
 */
#include "protocol/mime/compressed_rtf.h"

#include <array>
#include <cstdint>

namespace mime {
namespace {

constexpr size_t kHeaderSize = 16, kWindowSize = 4096;
constexpr uint32_t kCompressed = 0x75465A4C, kPlain = 0x414C454D;
// What the window holds before the first byte is read.
constexpr std::string_view kDictionary =
    "{\\rtf1\\ansi\\mac\\deff0\\deftab720{\\fonttbl;}{\\f0\\fnil \\froman \\fswiss \\fmodern \\fscript \\fdecor "
    "MS Sans SerifSymbolArialTimes New RomanCourier{\\colortbl\\red0\\green0\\blue0\r\n\\par "
    "\\pard\\plain\\f0\\fs20\\b\\i\\u\\tab\\tx";
// Writing starts at 207, and references count on each character having its exact place.
static_assert(kDictionary.size() == 207);

uint32_t ReadNumber(std::string_view text, size_t at) {
  uint32_t value = 0;
  // The lowest byte comes first. Without the cast a byte above 127 could be negative and spoil the
  // higher ones.
  for (int i = 3; i >= 0; --i) value = value << 8 | static_cast<uint8_t>(text[at + i]);
  return value;
}

}  // namespace

std::string DecompressRTF(std::string_view packed) {
  if (packed.size() < kHeaderSize) return {};
  const size_t size = ReadNumber(packed, 4);
  const uint32_t kind = ReadNumber(packed, 8);
  packed.remove_prefix(kHeaderSize);
  if (kind == kPlain) return std::string(packed.substr(0, size));
  // A control byte and eight references take 17 bytes and give at most 8 * 17 = 136, eight for
  // one. A size far beyond that cannot be true.
  if (kind != kCompressed || size / 10 > packed.size()) return {};

  std::array<char, kWindowSize> window = {};
  kDictionary.copy(window.data(), kDictionary.size());
  size_t write = kDictionary.size();
  std::string result;
  const auto put = [&](char c) {
    result += c;
    window[write++ % kWindowSize] = c;
  };
  // Each control byte tells of eight items whether it is a byte or a place in the window and a length.
  for (size_t at = 0; at < packed.size();) {
    const auto control = static_cast<uint8_t>(packed[at++]);
    for (int bit = 0; bit < 8 && at < packed.size() && result.size() < size; ++bit) {
      if (!(control >> bit & 1)) {
        put(packed[at++]);
        continue;
      }
      if (at + 2 > packed.size()) return result;
      const size_t reference = static_cast<uint8_t>(packed[at]) << 8 | static_cast<uint8_t>(packed[at + 1]);
      at += 2;
      // 0x0123 means place 0x012 = 18 and length 3 + 2 = 5.
      const size_t from = reference >> 4;
      if (from == write % kWindowSize) return result;  // the end mark
      // Goes byte by byte, as a reference may reach into what it is just writing: from the last
      // byte, with length 5, it repeats that byte five times.
      for (size_t i = 0; i < (reference & 15) + 2; ++i) put(window[(from + i) % kWindowSize]);
    }
    if (result.size() >= size) break;
  }
  return result;
}

}  // namespace mime
