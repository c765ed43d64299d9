#include "ui/utils/image_util.h"

#include <algorithm>

#include "platform/base/ascii.h"
#include "platform/base/log.h"
#include "platform/files/files.h"
#include "platform/files/path.h"
#include "platform/window/canvas.h"

namespace shared::win {
namespace {

using platform::ImagePtr;
using platform::Rect;
using platform::Size;

Rect WholeOf(const platform::Image& image) {
  return {0, 0, image.width(), image.height()};
}

// The part `source` of the picture at `target` of a new one. Null: that cannot be made.
ImagePtr DrawOnGround(const ImagePtr& image, const Rect& source, const Rect& target, Size size, uint32_t background) {
  const auto ground = platform::Image::Make(size.width, size.height);
  const ImagePtr scaled = platform::ScaleImage(image, source, {target.width(), target.height()});
  if (!ground || !scaled) {
    LOG(ERROR) << "ScaleImageToFile: Create image failed, width " << target.width() << ", height " << target.height();
    return nullptr;
  }
  platform::Canvas canvas(ground);
  canvas.FillRect(WholeOf(*ground), background);
  canvas.DrawImage(scaled, WholeOf(*scaled), target);
  return ground;
}

Size GetDrawnSize(Size image, Size frame, ScaleMode mode) {
  if (mode == ScaleMode::kStretch) return frame;
  const int64_t width = image.width, height = image.height;
  const bool to_width = mode == ScaleMode::kFit ? height < width : width * frame.height < height * frame.width;
  if (to_width ? width <= frame.width : height <= frame.height) return image;
  if (to_width) return {frame.width, std::max<int>(frame.width * height / width, 1)};
  return {std::max<int>(frame.height * width / height, 1), frame.height};
}

}  // namespace

ImageFileType GetImageTypeFromPath(const std::string& path) {
  using enum ImageFileType;
  constexpr std::pair<std::string_view, ImageFileType> kTypes[] = {{".bmp", kBmp}, {".png", kPng},   {".jpg", kJpeg},
                                                                   {".gif", kGif}, {".tiff", kTiff}, {".jpeg", kJpeg},
                                                                   {".tif", kTiff}};
  const std::string extension = platform::ExtensionOf(path);
  for (const auto& [name, type] : kTypes) {
    if (platform::EqualsIgnoringCase(extension, name)) return type;
  }
  return kUnknown;
}

ImagePtr LoadBitmapFromFile(const std::string& path) {
  if (path.empty()) return nullptr;
  constexpr int64_t kMostBytes = 256 << 20;
  const platform::Animation decoded = platform::DecodeImage(platform::ReadFile(path, kMostBytes).value_or(""));
  if (!decoded.frames.empty()) return decoded.frames.front();
  LOG(ERROR) << "LoadBitmapFromFile: Load original image failed";
  return nullptr;
}

ImagePtr LoadHBitmapFromFile(const std::string& path, uint32_t background) {
  const ImagePtr image = LoadBitmapFromFile(path);
  if (!image || !image->has_alpha()) return image;
  return DrawOnGround(image, WholeOf(*image), WholeOf(*image), {image->width(), image->height()}, background);
}

bool SaveBitmap(const ImagePtr& image, const std::string& path, ImageFileType type) {
  if (!image || path.empty()) return false;
  if (type == ImageFileType::kUnknown) {
    LOG(ERROR) << "SaveBitmap: Get encoder id failed for type: " << static_cast<int>(type);
    return false;
  }
  const std::string data = platform::EncodeImage(*image, static_cast<platform::ImageType>(type));
  const std::string folder = platform::FolderOf(path);
  if (!data.empty() && (folder.empty() || platform::CreateFolder(folder)) && platform::WriteFile(path, data))
    return true;
  LOG(ERROR) << "SaveBitmap: Encode and save bitmap failed: " << path;
  return false;
}

bool ScaleImageToFile(const std::string& source, const std::string& target, Size size, ImageFileType type,
                      ScaleMode mode, uint32_t background) {
  if (target.empty() || size.width <= 0 || size.height <= 0) return false;
  const ImagePtr image = LoadBitmapFromFile(source);
  if (!image) return false;
  const Size drawn = GetDrawnSize({image->width(), image->height()}, size, mode);
  const bool centered = mode == ScaleMode::kCoverCentered;
  const int left = centered ? (size.width - drawn.width) / 2 : 0, top = centered ? (size.height - drawn.height) / 2 : 0;
  const Rect place{left, top, left + drawn.width, top + drawn.height};
  return SaveBitmap(DrawOnGround(image, WholeOf(*image), place, size, background), target, type);
}

bool ScaleImageToSquare(const std::string& source, const std::string& target, int side, ImageFileType type,
                        uint32_t background) {
  if (target.empty() || side <= 0) return false;
  const ImagePtr image = LoadBitmapFromFile(source);
  if (!image) return false;
  const int cut = std::min(image->width(), image->height());
  const int left = (image->width() - cut) / 2, top = (image->height() - cut) / 2;
  side = std::min(side, cut);
  const Rect square{left, top, left + cut, top + cut};
  return SaveBitmap(DrawOnGround(image, square, {0, 0, side, side}, {side, side}, background), target, type);
}

}  // namespace shared::win
