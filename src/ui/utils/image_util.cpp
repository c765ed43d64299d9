/*
 * Loads image files, saves images, and finds the type that belongs to a path. LoadHBitmapFromFile
 * builds on LoadBitmapFromFile and lays a picture with transparency on a plain background.
 * Failures come back as null or false. SaveBitmap refuses kUnknown, which GetImageTypeFromPath
 * answers for endings not in its table.
 */
#include "ui/utils/image_util.h"

#include <algorithm>

#include "platform/base/ascii.h"
#include "platform/base/log.h"
#include "platform/files/files.h"
#include "platform/files/path.h"
#include "platform/window/canvas.h"

namespace shared::win {

using platform::ImagePtr;

ImageFileType GetImageTypeFromPath(const std::string& path) {
  using enum ImageFileType;
  constexpr std::pair<std::string_view, ImageFileType> kTypes[] = {{".bmp", kBmp}, {".png", kPng},   {".jpg", kJpeg},
                                                                   {".gif", kGif}, {".tiff", kTiff}, {".jpeg", kJpeg},
                                                                   {".tif", kTiff}};
  const std::string extension = platform::ExtensionOf(path);
  for (const auto& [name, type] : kTypes) {
    // The whole extension must match, in either case: "a.JPG" gives kJpeg.
    if (platform::EqualsIgnoringCase(extension, name)) return type;
  }
  return kUnknown;
}

ImagePtr LoadBitmapFromFile(const std::string& path) {
  if (path.empty()) return nullptr;
  constexpr int64_t kMostBytes = 256 << 20;
  // A file that cannot be read becomes empty data and so takes the same way as one that cannot be
  // decoded: no frames, a log entry and null.
  const platform::Animation decoded = platform::DecodeImage(platform::ReadFile(path, kMostBytes).value_or(""));
  // Of an animation only the first frame is used.
  if (!decoded.frames.empty()) return decoded.frames.front();
  LOG(ERROR) << "LoadBitmapFromFile: Load original image failed";
  return nullptr;
}

ImagePtr LoadHBitmapFromFile(const std::string& path, uint32_t background) {
  const ImagePtr image = LoadBitmapFromFile(path);
  // An opaque image is returned as it is, without a copy.
  if (!image || !image->has_alpha()) return image;
  const auto ground = platform::Image::Make(image->width(), image->height());
  if (!ground) return nullptr;
  const platform::Rect whole{0, 0, image->width(), image->height()};
  platform::Canvas canvas(ground);
  // Filled before the image is drawn, so that the colour shows through its transparent parts.
  canvas.FillRect(whole, background);
  canvas.DrawImage(image, whole, whole);
  return ground;
}

bool SaveBitmap(const ImagePtr& image, const std::string& path, ImageFileType type) {
  if (!image || path.empty()) return false;
  if (type == ImageFileType::kUnknown) {
    LOG(ERROR) << "SaveBitmap: Get encoder id failed for type: " << static_cast<int>(type);
    return false;
  }
  // The cast needs both enums to have equal values for the same format; a change to one must be
  // made in the other.
  const std::string data = platform::EncodeImage(*image, static_cast<platform::ImageType>(type));
  const std::string folder = platform::FolderOf(path);
  // Tested from left to right: if encoding gives nothing, no folder is created and a file already
  // at the path is not touched. A bare file name has no folder to create.
  if (!data.empty() && (folder.empty() || platform::CreateFolder(folder)) && platform::WriteFile(path, data))
    return true;
  LOG(ERROR) << "SaveBitmap: Encode and save bitmap failed: " << path;
  return false;
}

}  // namespace shared::win
