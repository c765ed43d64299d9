#pragma once

#include <memory>

#include "model/notify/delegates.h"
#include "ui/cloud_profile/cloud_portrait.h"
#include "ui/framework/box.h"

namespace ui {

// The corner of the main window: the sign of the client, or the portrait of the cloud account. A click logs in, or
// shows who is logged in. UI thread.
class LogoBox final {
 public:
  explicit LogoBox(Box* box);  // which outlives this

 private:
  void Refresh();
  void ShowInvitation(bool under_pointer);
  void OnClick();

  Box* const box_;
  Control *const icon_, *const mask_, *const text_, *const dot_;
  CloudPortrait portrait_;
  notify::CloudNotificationDelegate cloud_;
};

}  // namespace ui
