/*
 * Shows a short-lived page at a point of the screen without taking the focus; it closes after
 * three seconds or at a click on its button.
 */
#include "ui/lock/lock_tips_window.h"

#include "ui/framework/box.h"
#include "ui/framework/window_builder.h"

namespace ui {

void LockTipsWindow::InitContent() {
  auto* const page = new HBox;
  content_box_->Add(page);
  BuildBoxFromXml(page, "app_locker/lock_tips_page.xml");
  FindControl("btn_close")->AttachClick([this](const EventArgs&) {
    Close(1);
    return true;
  });
}

void LockTipsWindow::OnFocus(bool focused) {
  WindowEx::OnFocus(focused);
}

void ShowLockTipsWindow(WindowId owner, Point screen) {
  constexpr int64_t kShownMs = 3000;
  auto* const tip = new LockTipsWindow;
  if (!tip->Create({.owner = owner, .takes_focus = false})) return;
  // The rectangle has no extent: both corners are the given point.
  tip->ShowAt({screen.x, screen.y, screen.x, screen.y}, true, platform::Show::kNoActivate);
  tip->CloseWindowAfter(kShownMs);
}

}  // namespace ui
