/*
 * Builds a GIF file in memory. EncodeGif reduces the picture to 256 colours, writes the header,
 * the colour table and the picture's own header, and then cuts what Compress returns into blocks.
 */
#include "platform/window/gif_writer.h"

#include <QImage>
#include <span>
#include <unordered_map>

namespace platform {
namespace {

// The format's LZW, with codes of 9 to 12 bits, the lowest bit first.
std::string Compress(const QImage& indexed) {
  constexpr int kClear = 256, kEnd = 257, kMostCodes = 4096;
  std::string packed;
  std::unordered_map<int, int> codes;  // (prefix, pixel) to the code of both
  uint32_t bits = 0;
  int bit_count = 0, width = 9, next = kEnd + 1, prefix = -1;
  // Puts a code above the bits still waiting and moves out whole bytes, so at most 7 bits wait
  // between calls. The width grows after the code is written: once `next` is 512, the following
  // code takes 10 bits. A reader widens at the same point, so `next` must be raised after put, not
  // before.
  const auto put = [&](int code) {
    bits |= code << bit_count;
    for (bit_count += width; bit_count >= 8; bit_count -= 8, bits >>= 8) packed += char(bits);
    if (next >= 1 << width && width < 12) ++width;
  };
  put(kClear);
  for (int y = 0; y < indexed.height(); ++y) {
    for (const uchar pixel : std::span(indexed.constScanLine(y), indexed.width())) {
      const auto known = prefix < 0 ? codes.end() : codes.find(prefix << 8 | pixel);
      if (known != codes.end()) {
        prefix = known->second;
        continue;
      }
      if (prefix >= 0) {
        put(prefix);
        codes[prefix << 8 | pixel] = next++;
      }
      // With 4096 codes given, 12 bits are used up. The clear code still goes out at the old
      // width, then both sides start again at 9 bits.
      if (next == kMostCodes) {
        put(kClear);
        codes.clear();
        width = 9;
        next = kEnd + 1;
      }
      prefix = pixel;
    }
  }
  put(prefix);
  put(kEnd);
  if (bit_count > 0) packed += char(bits);
  return packed;
}

}  // namespace

std::string EncodeGif(const QImage& picture) {
  if (picture.width() > 0xFFFF || picture.height() > 0xFFFF) return {};
  const QImage indexed = picture.convertToFormat(QImage::Format_Indexed8, Qt::DiffuseDither);
  if (indexed.isNull()) return {};
  const std::string size = {char(picture.width()), char(picture.width() >> 8), char(picture.height()),
                            char(picture.height() >> 8)};
  std::string file = "GIF87a" + size + std::string{'\xF7', 0, 0};  // a table of 256 colours follows
  for (int i = 0; i < 256; ++i) {
    const QRgb color = i < indexed.colorCount() ? indexed.color(i) : 0;
    file += {char(qRed(color)), char(qGreen(color)), char(qBlue(color))};
  }
  file += std::string{',', 0, 0, 0, 0} + size + std::string{0, 8};
  const std::string packed = Compress(indexed);
  // A length byte leads each block, so it holds 255 bytes at most: 600 bytes become 255, 255 and
  // 90. The zero after the last one ends the data.
  for (size_t at = 0; at < packed.size(); at += 255) {
    const std::string block = packed.substr(at, 255);
    file += char(block.size()) + block;
  }
  return file + std::string{0, ';'};
}

}  // namespace platform
