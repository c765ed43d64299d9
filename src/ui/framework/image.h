#pragma once

#include <compare>
#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <string_view>

#include "platform/window/image.h"
#include "ui/framework/geometry.h"

namespace ui {

struct ImageKey {
  int dpi = 96;  // drawings are made for it; pictures stay as they are
  std::string path;
  bool cache = false;  // kept a while after its last user
  friend auto operator<=>(const ImageKey&, const ImageKey&) = default;
};

// A decoded picture. Does not change once it is shared.
struct ImageInfo {
  ImageKey key;
  int width = 0, height = 0;
  bool scaled = false;  // drawn for the key's DPI
  platform::Animation animation;

  int frame_count() const { return static_cast<int>(animation.frames.size()); }
  int GetFrameDelay(int frame) const;  // milliseconds
};
using ImageInfoPtr = std::shared_ptr<const ImageInfo>;

// What a user of a cached picture holds.
struct ImageDelegate {
  ImageInfoPtr image;
};
using ImageDelegatePtr = std::shared_ptr<const ImageDelegate>;

// The cache: UI thread.
ImageDelegatePtr GetImage(const ImageKey& key);  // decodes what is not there; null: no picture
ImageInfoPtr GetImageInfo(const ImageKey& key);
ImageDelegatePtr FindCachedImage(const ImageKey& key);
ImageDelegatePtr AddCachedImage(const ImageInfoPtr& image);
void CleanImageCache();  // from time to time: drops what nobody used for a minute, beyond 200 pictures
void ClearImageCache();

// Decode without the cache. Any thread; null: no picture.
ImageInfoPtr LoadImage(const ImageKey& key);
ImageInfoPtr LoadImageFromMemory(std::string_view data, const ImageKey& key);

// Decodes pictures for controls that can wait. The application replaces this one, which answers at once.
class ImageLoader {
 public:
  virtual ~ImageLoader() = default;
  virtual void LoadImage(const ImageKey& key, std::function<void(ImageInfoPtr)> done);  // done: on the UI thread
};
ImageLoader* GetImageLoader();
void SetImageLoader(std::unique_ptr<ImageLoader> loader);

// How a skin names a picture: a file, or "file='a.svg' dest='0,0,16,16' corner='4,4,4,4' fade='128'".
struct ImageAttribute {
  std::string text, file;
  Rect destination{-1, -1, -1, -1};  // in the control, for 96 DPI; a member -1: the whole control
  Rect source{-1, -1, -1, -1};       // of the picture; a member -1: all of it
  Rect corner;                       // widths of the borders that are not stretched
  int fade = 255;
  bool tiled_x = false, tiled_y = false;
  bool cache = false;

  void Set(std::string_view value);
  bool HasDestination() const;
  bool HasSource() const;
};

// A picture of a control.
class Image {
 public:
  ImageAttribute attribute;
  ImageDelegatePtr decoded;  // null until it is drawn
  int frame = 0;
  bool playing = false;
  int missing_at = 0;  // the DPI at which there was no picture; it is not looked for again

  bool empty() const { return attribute.file.empty(); }
  void Set(std::string_view value);  // forgets the old picture
  void Release();                    // the decoded picture
  const ImageInfo* info() const { return decoded ? decoded->image.get() : nullptr; }
};

}  // namespace ui
