#pragma once

#include <cstdint>
#include <string>

#include "platform/window/image.h"

// Pictures in files: portraits, previews, screenshots. All of it blocks; any thread. Colours are ARGB.
namespace shared::win {

enum class ImageFileType { kUnknown, kBmp, kPng, kJpeg, kGif, kTiff };
ImageFileType GetImageTypeFromPath(const std::string& path);  // by its ending, in any letter case

inline constexpr uint32_t kWhiteGround = 0xFFFFFFFF;

platform::ImagePtr LoadBitmapFromFile(const std::string& path);  // null; of an animation the first frame
// The same on a ground, for those who cannot show transparency.
platform::ImagePtr LoadHBitmapFromFile(const std::string& path, uint32_t background = kWhiteGround);
// Makes the folder, too. A file that is there stays until the new one is whole.
bool SaveBitmap(const platform::ImagePtr& image, const std::string& path, ImageFileType type);

}  // namespace shared::win
