/*
 * Gives windows that show mails a common frame and common keys. OnShortcut offers a key in turn to
 * the subclass, the find bar, the zoom, the deletion and the base window, and the first that takes
 * it ends the search.
 */
#include "ui/mail_read_window/reading_window.h"

#include "engine/lock/shortcut_manager.h"
#include "platform/window/placement.h"
#include "ui/base/max_button.h"
#include "ui/base/window_util.h"
#include "ui/mail_read_window/mail_read_view.h"
#include "ui/mail_read_window/mail_read_view_controller.h"

namespace ui {

void ReadingWindow::InitFrame(const Rect& stored) {
  FindControl("max_restore_btn")->AttachClick([this](const EventArgs&) {
    ToggleMaximized(this);
    return true;
  });
  // Without a stored size the window keeps its present one. Otherwise 800 by 600 becomes 1200 by
  // 900 at 144 DPI, and the result is moved into the monitor's work area.
  if (stored.empty()) return;
  const auto [left, top, right, bottom] = GetPos();
  const Rect place = {left, top, left + ScaleInt(stored.width()), top + ScaleInt(stored.height())};
  SetPos(platform::MoveInto(GetMonitorWorkArea(GetHandle()), place));
}

bool ReadingWindow::OnKey(const platform::KeyEvent& event) {
  return OnShortcut(event) || WindowEx::OnKey(event);
}

bool ReadingWindow::OnShortcut(const platform::KeyEvent& event) {
  const qx::ShortcutManager* const shortcuts = qx::ShortcutManager::GetInstance();
  if (!event.down || shortcuts->IsEditing()) return false;
  const auto [ctrl, shift, alt] = event.modifiers;
  const int shortcut = shortcuts->FindHotkey(ctrl, shift, alt, event.key);
  if (event.repeated && (shortcut >= 0 || event.key == platform::kKeyDelete)) return true;  // once for each press
  if (RunShortcut(shortcut)) return true;
  // Ctrl+F is taken even when there is no text to search, so it goes no further.
  if (event.key == 'F' && ctrl && !shift && !alt) {
    if (HasText()) view_->ShowFindBar();
    return true;
  }
  if (MailReadView::ZoomByKey(event) || (event.key == platform::kKeyDelete && DeleteByKey())) return true;
  return (event.key == platform::kKeyEscape && view_->CloseFindBar()) || WindowEx::OnShortcut(event);
}

void ReadingWindow::OnSize(Size size, platform::WindowState state) {
  // The base handler may end this window, so no member is touched afterwards until the flag has
  // been checked.
  const WeakFlag alive = GetWeakFlag();
  WindowEx::OnSize(size, state);
  if (alive.expired()) return;
  ShowMaxButton(this, "btn_white", state);
  const bool minimized = state == platform::WindowState::kMinimized;
  if (view_ && !minimized) view_->GetController()->NotifyFullScreen(state == platform::WindowState::kMaximized);
}

}  // namespace ui
