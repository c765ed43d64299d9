/*
 * Gathers the callbacks that wait for one key, so that only the first request posts a decode and
 * DidLoadImage hands its result to all.
 */
#include "ui/skin/image_loader_factory.h"

#include "shared/thread_manager.h"

namespace qx {

void ImageLoaderFactory::LoadImage(const ui::ImageKey& key, Callback done) {
  if (key.path.empty()) return done(nullptr);
  std::vector<Callback>& waiting = pending_[key];
  waiting.push_back(std::move(done));
  if (waiting.size() > 1) return;
  const bool posted = shared::PostTaskForResult(
      shared::QX_FILE, [key] { return ui::LoadImage(key); },
      weak_.Bind([this, key](const ui::ImageInfoPtr& image) { DidLoadImage(key, image); }));
  if (!posted) DidLoadImage(key, nullptr);
}

void ImageLoaderFactory::DidLoadImage(const ui::ImageKey& key, const ui::ImageInfoPtr& image) {
  // Taken out first: a callback that asks for this key again starts a new decode.
  const auto waiting = pending_.extract(key);
  for (const Callback& done : waiting.mapped()) done(image);
}

}  // namespace qx
