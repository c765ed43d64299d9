#pragma once

#include <string>

#include "ui/toast/corner_popup.h"

namespace ui {

// One text of the language table in the corner of the screen, for three seconds.
class MessageNotificationWindow final : public CornerPopup {
 public:
  static constexpr char kClassName[] = "MessageNotificationWindow";

  void SetContent(const std::string& text_id);  // and shows the window

  std::string GetWindowClassName() const override { return kClassName; }
  std::string GetSkinFolder() const override { return "mail_notification_window"; }
  std::string GetSkinFile() const override { return "message_notification_window.xml"; }
  // It says nothing of the user's, and would be out of date by the time the lock is lifted.
  bool IsShownWhenLocked() const override { return true; }
};

// There is one for each window id: when it is open already, it stays as it is. Null: it cannot be made.
MessageNotificationWindow* ShowMessageNotificationWindow(const std::string& window_id, const std::string& text_id);

}  // namespace ui
