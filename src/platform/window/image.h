#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "platform/window/geometry.h"

class QImage;

namespace platform {

// A picture in memory: premultiplied ARGB. It does not change once it is shared. Everything here: any thread.
class Image {
 public:
  static std::shared_ptr<Image> Make(int width, int height);  // transparent; null: empty or too large
  ~Image();
  int width() const;
  int height() const;
  bool has_alpha() const;          // false: opaque for certain
  const uint32_t* pixels() const;  // width * height, rows from the top
  uint32_t* pixels();

 private:
  friend class Canvas;
  friend QImage ToQImage(const Image& image);
  friend std::shared_ptr<Image> FromQImage(const QImage& image);
  explicit Image(const QImage& image);
  const std::unique_ptr<QImage> image_;
};
using ImagePtr = std::shared_ptr<const Image>;

struct Animation {
  std::vector<ImagePtr> frames;  // one for a still picture
  std::vector<int> delays_ms;    // as many as frames
};
// PNG, JPEG, BMP, GIF, WebP, by content; turned as the camera says. Empty: not one of these, damaged, or above the
// limit. An animation whose frames together are above it gives its first frame.
Animation DecodeImage(std::string_view data, int64_t most_pixels = 50'000'000);

ImagePtr DrawSvg(std::string_view text, double scale);  // of our own package only; null: not one

enum class ImageType { kBmp = 1, kPng = 2, kJpeg = 3, kGif = 4, kTiff = 5 };
// Only PNG keeps the alpha: in the others the picture lies on `ground`. "": failed.
std::string EncodeImage(const Image& image, ImageType type, uint32_t ground = 0xFFFFFFFF);

ImagePtr ScaleImage(const ImagePtr& image, const Rect& source, Size size);  // smoothly; null: nothing to scale

}  // namespace platform
