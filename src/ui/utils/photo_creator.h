#pragma once

#include <functional>
#include <map>
#include <string>
#include <vector>

#include "platform/base/exit_manager.h"
#include "platform/base/weak.h"

namespace ui {

// Portraits of people without a photo: a letter on a light disc. Each text and size is drawn once, on QX_FILE, and kept
// beside the photos. UI thread.
class PhotoCreator {
 public:
  using Callback = std::function<void(const std::string& path)>;  // "": there is no picture

  static PhotoCreator* GetInstance() { return platform::Lazy<PhotoCreator>::Get(); }

  // `kind`: of qx::GetAvatarSize. True: the picture was there, and the callback has run.
  bool Create(const std::string& text, int kind, int dpi, Callback callback);

 private:
  void DidCreatePhoto(const std::string& path, bool created);

  std::map<std::string, std::vector<Callback>> pending_;  // by path, which holds text and size
  platform::WeakBinder weak_;
};

}  // namespace ui
