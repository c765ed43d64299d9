#pragma once

#include <functional>
#include <memory>
#include <string>

#include "platform/base/timer.h"
#include "ui/base/dialog_window.h"

namespace ui {

// Says that something is on its way, over a window that takes no input meanwhile. Closing it gives the upload up.
class UploadWaitWindow final : public DialogWindow {
 public:
  enum Kind { kPortrait, kPicture };
  static constexpr char kPortraitName[] = "PhotoWindow", kPictureName[] = "SignatureToastWindow";

  explicit UploadWaitWindow(Kind kind);

 private:
  void OnClick(const std::string& name) override;
};

// One upload. Its window shows after a moment, so that quick ones go without. UI thread.
class UploadWait final : public std::enable_shared_from_this<UploadWait> {
 public:
  static std::shared_ptr<UploadWait> Start(WindowId owner, UploadWaitWindow::Kind kind, const std::string& file,
                                           std::function<void()> given_up);
  ~UploadWait() { Finish(); }
  // When the answer is there. False: the user has given up, or the owner has gone, so it no longer matters.
  bool Finish();

 private:
  UploadWait(WindowId owner, UploadWaitWindow::Kind kind, std::string file, std::function<void()> given_up);
  void GiveUp();
  void ShowWindow();

  const WindowId owner_;
  const UploadWaitWindow::Kind kind_;
  const std::string file_;
  const std::function<void()> given_up_;
  bool over_ = false;
  platform::Timer delay_;
  WeakReference<UploadWaitWindow> window_;
  WeakReference<Control> dim_;  // lies over the owner's content
};

}  // namespace ui
