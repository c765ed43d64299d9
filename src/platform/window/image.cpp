/*
 * Keeps pictures as 32-bit QImages behind a class that shows no Qt type but the name. Image::Make
 * and FromQImage are the ways in, and both give null instead of an Image without pixels.
 * ScaleImage goes out through ToQImage and back in through FromQImage.
 */
#include "platform/window/image.h"

#include <QImage>

#include "platform/window/qt_canvas.h"

namespace platform {
namespace {

constexpr int kMostSide = 32767;  // what the painter can address
constexpr int64_t kMostPixels = 100'000'000;

}  // namespace

QImage ToQImage(const Image& image) {
  return *image.image_;
}

std::shared_ptr<Image> FromQImage(const QImage& image) {
  if (image.isNull()) return nullptr;
  const auto format = image.hasAlphaChannel() ? QImage::Format_ARGB32_Premultiplied : QImage::Format_RGB32;
  QImage converted = image.convertToFormat(format);
  // pixels() promises rows without gaps, so lines with padding are packed by a copy.
  if (converted.bytesPerLine() != converted.width() * 4) converted = converted.copy();
  if (converted.isNull()) return nullptr;
  // Otherwise a picture made for a dense screen would be painted smaller than its pixels.
  converted.setDevicePixelRatio(1);
  return std::shared_ptr<Image>(new Image(converted));
}

std::shared_ptr<Image> Image::Make(int width, int height) {
  if (width <= 0 || height <= 0 || width > kMostSide || height > kMostSide) return nullptr;
  // 10,000 x 10,000 just passes, while 20,000 x 6,000 fails though each side is allowed.
  if (int64_t(width) * height > kMostPixels) return nullptr;
  QImage image(width, height, QImage::Format_ARGB32_Premultiplied);
  if (image.isNull()) return nullptr;
  // A new QImage has undefined contents.
  image.fill(Qt::transparent);
  return std::shared_ptr<Image>(new Image(image));
}

Image::Image(const QImage& image) : image_(std::make_unique<QImage>(image)) {}
Image::~Image() = default;
int Image::width() const {
  return image_->width();
}
int Image::height() const {
  return image_->height();
}
bool Image::has_alpha() const {
  return image_->hasAlphaChannel();
}
const uint32_t* Image::pixels() const {
  return reinterpret_cast<const uint32_t*>(image_->constBits());
}
uint32_t* Image::pixels() {
  // bits() detaches: a QImage still sharing these pixels keeps the old ones.
  return reinterpret_cast<uint32_t*>(image_->bits());
}

ImagePtr ScaleImage(const ImagePtr& image, const Rect& source, Size size) {
  if (!image || size.width <= 0 || size.height <= 0) return nullptr;
  // What lies outside the picture is dropped, and the rest fills the whole size.
  const Rect inside = Intersect(source, {0, 0, image->width(), image->height()});
  if (inside.empty()) return nullptr;
  return FromQImage(ToQImage(*image)
                        .copy(inside.left, inside.top, inside.width(), inside.height())
                        .scaled(size.width, size.height, Qt::IgnoreAspectRatio, Qt::SmoothTransformation));
}

}  // namespace platform
