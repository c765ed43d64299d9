#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "platform/window/geometry.h"

namespace platform {
class Image {  // premultiplied ARGB; does not change once it is shared
 public:
  static std::shared_ptr<Image> Make(int width, int height);  // transparent; null when too large
  int width() const, height() const;
  bool has_alpha() const;
  const uint32_t* pixels() const;  // width * height, rows from the top
  uint32_t* pixels();
};
using ImagePtr = std::shared_ptr<const Image>;
struct Animation {
  std::vector<ImagePtr> frames;  // one for a still picture
  std::vector<int> delays_ms;
};
enum class ImageType { kBmp = 1, kPng = 2, kJpeg = 3 };
// PNG, JPEG, BMP, GIF, WebP, by content; turned as the camera says. Empty: not one, or above the limit.
Animation DecodeImage(std::string_view data, int64_t most_pixels = 50'000'000);
ImagePtr DrawSvg(std::string_view text, double scale);  // of our own package only; null
std::string EncodeImage(const Image& image, ImageType type,
                        uint32_t ground = 0xFFFFFFFF);                      // ground: where there is no alpha
ImagePtr ScaleImage(const ImagePtr& image, const Rect& source, Size size);  // smoothly
}  // namespace platform
