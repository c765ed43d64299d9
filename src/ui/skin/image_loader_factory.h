#pragma once

#include <functional>
#include <map>
#include <vector>

#include "platform/base/weak.h"
#include "ui/framework/image.h"

namespace qx {

// Decodes pictures of controls on QX_FILE, each once for all who wait for it. UI thread.
class ImageLoaderFactory final : public ui::ImageLoader {
 public:
  using Callback = std::function<void(ui::ImageInfoPtr)>;
  void LoadImage(const ui::ImageKey& key, Callback done) override;

 private:
  void DidLoadImage(const ui::ImageKey& key, const ui::ImageInfoPtr& image);

  std::map<ui::ImageKey, std::vector<Callback>> pending_;
  platform::WeakBinder weak_;
};

}  // namespace qx
