/*
 * Turns a text into a portrait file and hands its path to whoever asked. Create works out the path
 * and answers at once if the file is there; otherwise it queues the callback in pending_ and posts
 * DoCreatePhoto. The result comes back to DidCreatePhoto, which takes the queue for that path and
 * answers everyone in it. The drawing gets its own copy of a Portrait and does not touch the map.
 */
#include "ui/utils/photo_creator.h"

#include <algorithm>

#include "engine/people/image_bucket.h"
#include "model/cache/cache_manager.h"
#include "model/cache/photo_cache.h"
#include "platform/base/log.h"
#include "platform/files/files.h"
#include "platform/files/path.h"
#include "platform/window/canvas.h"
#include "shared/thread_manager.h"
#include "shared/utf8.h"
#include "ui/framework/dpi_awareness.h"
#include "ui/framework/global_resources.h"
#include "ui/framework/resource_package.h"
#include "ui/framework/string_util.h"

namespace ui {
namespace {

constexpr int kListKind = 5, kCardKind = 6;
constexpr int kColors = 9;

// All that the drawing needs of the UI thread.
struct Portrait {
  std::string text, path, background;
  int size = 0;
  uint32_t color = 0;
  platform::FontSpec font;
};

Portrait DescribePortrait(const std::string& text, int kind, int dpi, const std::string& base_path) {
  DpiAwareness scale;
  scale.SetDpi(dpi);
  size_t start = 0;
  // The first character alone chooses the colour, so a text has the same one in every size: a code
  // of 65 gives 65 % 9 = 2 and "portrait_2".
  const int color = shared::NextCharacter(text, &start) % kColors;
  const int size = scale.ScaleInt(qx::GetAvatarSize(kind));
  const int disc = kind == kListKind ? 1 : kind == kCardKind ? 2 : 0;
  // 96 dpi gives 1, 120 and 144 give 2, and 192 gives 3.
  const int sharpness = dpi <= 96 ? 1 : dpi <= 144 ? 2 : 3;
  // On discs 1 and 2 the letter has a fixed size, 14 or 28 before scaling. Elsewhere it takes 7/16
  // of the picture but no less than a scaled 14: at 96 dpi a picture of 64 pixels gets 28, and one
  // of 24 gets 14 instead of 10.
  const int letter = disc == 0 ? std::max(scale.ScaleInt(14), size * 7 / 16) : scale.ScaleInt(14 * disc);
  const std::string stem = base_path.substr(0, base_path.size() - platform::ExtensionOf(base_path).size());
  return {.text = text,
          .path = FormatString("%s_%dx%d.png", stem, size, size),
          .background = ResolveResourcePath(FormatString("public/portrait/%d%d%d.png", disc, sharpness, color)),
          .size = size,
          .color = GetColorByName(FormatString("portrait_%d", color)),
          .font = {.face = GetDefaultFontName(), .pixels = letter}};
}

bool DoCreatePhoto(const Portrait& portrait) {
  if (const std::string folder = platform::FolderOf(portrait.path); !platform::CreateFolder(folder)) {
    LOG(ERROR) << "DoCreatePhotoCreateDirectory Fail: " << folder;
    return false;
  }
  const platform::Animation background = platform::DecodeImage(ReadResource(portrait.background).value_or(""));
  const auto picture = platform::Image::Make(portrait.size, portrait.size);
  if (background.frames.empty() || !picture) return false;
  {
    const platform::ImagePtr& disc = background.frames[0];
    // The canvas lives only in this block, so it is gone before the picture is encoded.
    platform::Canvas canvas(picture);
    canvas.DrawImage(disc, {0, 0, disc->width(), disc->height()}, {0, 0, portrait.size, portrait.size});
    // The box is two pixels short at the bottom, which lifts the centred letter by one.
    canvas.DrawText(
        {0, 0, portrait.size, portrait.size - 2}, portrait.text, platform::GetFont(portrait.font), portrait.color,
        platform::kTextCenter | platform::kTextVCenter | platform::kTextSingleLine | platform::kTextEllipsis);
  }
  const std::string png = platform::EncodeImage(*picture, platform::ImageType::kPng);
  return !png.empty() && platform::WriteFile(portrait.path, png);
}

}  // namespace

// False does not mean that the callback is still to come: without a base path it has already run
// with "", and when the post fails it runs before the return.
bool PhotoCreator::Create(const std::string& text, int kind, int dpi, Callback callback) {
  if (!callback) return false;
  const std::string base =
      text.empty() ? "" : cache::GetPhotoCache()->GetPhotoPath(text, cache::PhotoCache::kAvatar, 0);
  if (base.empty()) {
    callback("");
    return false;
  }
  const Portrait portrait = DescribePortrait(text, kind, dpi, base);
  // While a task is at work on a path, the file may be there but half written, so a pending path
  // has to wait in the queue.
  if (!pending_.contains(portrait.path) && platform::PathExists(portrait.path)) {
    callback(portrait.path);
    return true;
  }
  std::vector<Callback>& waiting = pending_[portrait.path];
  waiting.push_back(std::move(callback));
  // Only the first request for a path posts a task; those that come meanwhile share its result.
  if (waiting.size() > 1) return false;
  const bool posted = shared::PostTaskForResult(
      shared::QX_FILE, [portrait] { return DoCreatePhoto(portrait); },
      weak_.Bind([this, path = portrait.path](bool created) { DidCreatePhoto(path, created); }));
  // No reply will come, so the queue is answered here. Left in the map, it would make later
  // requests for this path wait for nothing.
  if (!posted) DidCreatePhoto(portrait.path, false);
  return false;
}

// `path` must be in pending_, as mapped() needs an entry that was found. Create puts it there
// before it posts.
void PhotoCreator::DidCreatePhoto(const std::string& path, bool created) {
  const bool is_there = created && platform::PathExists(path);
  if (created && !is_there) LOG(WARNING) << "DidCreatePhoto: save failed, path=" << path;
  const auto waiting = pending_.extract(path);  // a callback may ask again
  for (const Callback& callback : waiting.mapped()) callback(is_there ? path : "");
}

}  // namespace ui
