#pragma once

#include <deque>
#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "ui/framework/window.h"

namespace ui {

// Brings pictures of a text to where its readers can load them, one after the other. The window waits meanwhile; who
// closes the wait gives up all that are left. UI thread.
class PictureUploader final : public SupportWeakCallback {
 public:
  // Once for each picture, in their order. "": it was refused, which the user has been told, or given up.
  explicit PictureUploader(std::function<void(const std::string& url)> uploaded) : uploaded_(std::move(uploaded)) {}

  // Files that are no pictures are left out. `temporary`: they are deleted, whatever becomes of them.
  void Upload(WindowId owner, const std::vector<std::string>& paths, bool temporary);

 private:
  void UploadNext();
  void DidUpload(bool done, const std::string& url);
  void Refuse(const char* text_id);

  const std::function<void(const std::string& url)> uploaded_;
  WindowId owner_ = 0;
  std::deque<std::shared_ptr<const std::string>> waiting_;  // paths
  bool busy_ = false;
};

}  // namespace ui
