/*
 * Turns the names of pictures into decoded pictures and keeps them in one map, so that users of
 * the same key share one copy. GetImage looks for a live delegate, then for decoded data, and
 * decodes last; the deleter of the delegate reports when its last user has gone. From then on the
 * entry goes at once or waits for CleanImageCache. The map has no lock, so whatever reads it or
 * drops a delegate must stay on one thread, while LoadImage and LoadImageFromMemory never touch
 * it.
 */
#include "ui/framework/image.h"

#include <map>
#include <optional>
#include <utility>

#include "platform/base/ascii.h"
#include "platform/base/time.h"
#include "platform/files/path.h"
#include "ui/framework/resource_package.h"
#include "ui/framework/string_util.h"

namespace ui {
namespace {

constexpr int64_t kMostPixels = 16'000'000;  // photos of contacts come from outside
constexpr size_t kKeptImages = 200;
constexpr int64_t kKeptMs = 60'000;
constexpr int kDefaultDelayMs = 100;

struct Entry {
  std::weak_ptr<const ImageDelegate> delegate;
  ImageInfoPtr image;
  std::optional<int64_t> released;  // when its last user went
};
std::map<ImageKey, Entry> cache;

// The last user of a picture is gone.
void ReleaseCachedImage(const ImageKey& key) {
  const auto found = cache.find(key);
  // The key may have a newer delegate by now, for example after AddCachedImage, and an entry that
  // is in use again must stay.
  if (found == cache.end() || !found->second.delegate.expired()) return;
  if (key.cache) {
    found->second.released = platform::TicksMs();
  } else {
    cache.erase(found);
  }
}

ImageDelegatePtr MakeDelegate(Entry* entry) {
  const auto release = [](const ImageDelegate* delegate) {
    // The key is copied first, because the delegate may hold the last reference to the picture
    // that contains it.
    const ImageKey key = delegate->image->key;
    delete delegate;
    ReleaseCachedImage(key);
  };
  const ImageDelegatePtr delegate(new ImageDelegate{entry->image}, release);
  entry->delegate = delegate;
  // A picture in use again must lose its release time, or CleanImageCache could drop its entry.
  entry->released.reset();
  return delegate;
}

// Drawings are read by a large library, so only our own may reach it.
bool IsOwnResource(const std::string& path) {
  return !path.starts_with('/') || (!IsResourcePackageOpen() && platform::IsInside(path, GetResourceFolder()));
}

std::unique_ptr<ImageLoader>& CurrentLoader() {
  static std::unique_ptr<ImageLoader> loader = std::make_unique<ImageLoader>();
  return loader;
}

// key='value', and the one blank behind it. False: the end.
bool TakePair(std::string_view* text, std::string_view* key, std::string_view* value) {
  const auto skip = [text] {
    while (!text->empty() && static_cast<unsigned char>(text->front()) <= ' ') text->remove_prefix(1);
  };
  skip();
  *key = text->substr(0, text->find_first_of(" \t\r\n="));
  text->remove_prefix(key->size());
  skip();
  if (!text->starts_with('=')) return false;
  text->remove_prefix(1);
  skip();
  if (!text->starts_with('\'')) return false;
  // The search starts behind the opening quote. For 'a.svg' the closing quote is at 6, so the
  // value is the 5 characters from 1, and 7 are removed.
  const size_t end = text->find('\'', 1);
  if (end == text->npos) return false;
  *value = text->substr(1, end - 1);
  text->remove_prefix(end + 1);
  return true;
}

bool IsWhole(const Rect& rect) {
  return rect.left == -1 || rect.top == -1 || rect.right == -1 || rect.bottom == -1;
}

}  // namespace

int ImageInfo::GetFrameDelay(int frame) const {
  const int delay = frame >= 0 && frame < frame_count() ? animation.delays_ms[frame] : 0;
  return delay > 0 ? delay : kDefaultDelayMs;
}

ImageInfoPtr GetImageInfo(const ImageKey& key) {
  if (key.path.empty()) return nullptr;
  if (const auto found = cache.find(key); found != cache.end()) return found->second.image;
  const ImageInfoPtr image = LoadImage(key);
  // A failure is not stored, so each further request for a missing picture tries to read it again.
  if (image) cache[key].image = image;
  return image;
}

ImageDelegatePtr GetImage(const ImageKey& key) {
  if (ImageDelegatePtr delegate = FindCachedImage(key)) return delegate;
  return GetImageInfo(key) ? MakeDelegate(&cache[key]) : nullptr;
}

ImageDelegatePtr FindCachedImage(const ImageKey& key) {
  const auto found = cache.find(key);
  return found == cache.end() ? nullptr : found->second.delegate.lock();
}

ImageDelegatePtr AddCachedImage(const ImageInfoPtr& image) {
  if (!image) return nullptr;
  Entry& entry = cache[image->key];
  entry.image = image;
  return MakeDelegate(&entry);
}

void CleanImageCache() {
  // With 230 entries the surplus is 30; with 150 it is 0, as the minimum keeps the unsigned
  // difference from wrapping.
  size_t surplus = cache.size() - std::min(cache.size(), kKeptImages);
  const int64_t expired = platform::TicksMs() - kKeptMs;
  // Goes in the order of the keys, not of age, and stops once the surplus is gone. Entries in use
  // or released less than a minute ago stay, so more than 200 can remain.
  for (auto it = cache.begin(); it != cache.end() && surplus > 0;) {
    const bool drop = it->second.released && *it->second.released < expired;
    it = drop ? cache.erase(it) : std::next(it);
    surplus -= drop;
  }
}

void ClearImageCache() {
  // Pictures in use survive this, because their delegates own them and not the map.
  std::exchange(cache, {}).clear();
}

ImageInfoPtr LoadImage(const ImageKey& key) {
  if (key.path.empty()) return nullptr;
  const std::optional<std::string> data = ReadResource(key.path);
  return data ? LoadImageFromMemory(*data, key) : nullptr;
}

ImageInfoPtr LoadImageFromMemory(std::string_view data, const ImageKey& key) {
  auto image = std::make_shared<ImageInfo>();
  image->key = key;
  if (platform::EqualsIgnoringCase(platform::ExtensionOf(key.path), ".svg")) {
    // A key for 144 DPI draws at 1.5 times the size. A refused path leaves no frame and so ends in
    // null below.
    const platform::ImagePtr drawing = IsOwnResource(key.path) ? platform::DrawSvg(data, key.dpi / 96.0) : nullptr;
    if (drawing) image->animation = {{drawing}, {0}};
    image->scaled = true;
  } else {
    image->animation = platform::DecodeImage(data, kMostPixels);
  }
  // Must come before front(), which is undefined for an empty list.
  if (image->frame_count() == 0) return nullptr;
  image->width = image->animation.frames.front()->width();
  image->height = image->animation.frames.front()->height();
  return image;
}

void ImageLoader::LoadImage(const ImageKey& key, std::function<void(ImageInfoPtr)> done) {
  // The callback runs before this returns, so callers must be ready for it. The prefix ui:: is
  // needed because the member hides the free function.
  done(ui::LoadImage(key));
}

ImageLoader* GetImageLoader() {
  return CurrentLoader().get();
}

void SetImageLoader(std::unique_ptr<ImageLoader> loader) {
  // Null brings the default back, so GetImageLoader always has one to return. Pointers it gave out
  // earlier end here.
  CurrentLoader() = loader ? std::move(loader) : std::make_unique<ImageLoader>();
}

void ImageAttribute::Set(std::string_view value) {
  *this = {};
  // A plain file name has no pairs, so the whole value stands as the file until a "file" or "res"
  // pair replaces it.
  text = file = value;
  std::string_view rest = value, key, item;
  while (TakePair(&rest, &key, &item)) {
    if (item.empty()) {
    } else if (key == "file" || key == "res") {
      file = item;
    } else if (key == "dest") {
      destination = ReadRect(item);
    } else if (key == "source") {
      source = ReadRect(item);
    } else if (key == "corner") {
      corner = ReadRect(item);
    } else if (key == "fade") {
      fade = std::clamp(ReadInt(item), 0, 255);
    } else if (key == "xtiled") {
      tiled_x = ReadBool(item);
    } else if (key == "ytiled") {
      tiled_y = ReadBool(item);
    } else if (key == "cache") {
      cache = ReadBool(item);
    }
    // Exactly one blank may separate two pairs. After anything else reading stops, and what was
    // read so far is kept.
    if (!rest.starts_with(' ') || rest.starts_with("  ")) return;
  }
}

bool ImageAttribute::HasDestination() const {
  return !IsWhole(destination);
}

bool ImageAttribute::HasSource() const {
  return !IsWhole(source);
}

void Image::Set(std::string_view value) {
  attribute.Set(value);
  Release();
}

void Image::Release() {
  decoded.reset();
  // With missing_at back at 0, a picture that was not found is looked for again.
  frame = missing_at = 0;
  playing = false;
}

}  // namespace ui
