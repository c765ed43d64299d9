/*
 * Shows the tools handed to ShowAt in a window at a given screen point. ShowAt keeps the list
 * before it creates the window, because InitWindow reads it to decide which controls are visible.
 * Clicks bubble up to the root, which passes them on to the one callback.
 */
#include "ui/editor/popups/toolbar_more_window.h"

#include <algorithm>

#include "ui/editor/popups/toolbar_buttons.h"
#include "ui/menu/menu_ex.h"

namespace ui {

ToolbarMoreWindow::ToolbarMoreWindow(std::string toolbar_state, bool align_right)
    : toolbar_state_(std::move(toolbar_state)), align_right_(align_right) {
  SetWindowId("ToolbarMoreWindow");
}

bool ToolbarMoreWindow::ShowAt(WindowId owner, const std::vector<int>& buttons, Point screen) {
  buttons_ = buttons;
  if (!Create({.kind = WindowOptions::kTool, .owner = owner})) return false;
  const Size size = GetInitSize();
  const Rect ring = GetShadowCorner();
  const int width = size.width - ring.left - ring.right, height = size.height - ring.top - ring.bottom;
  const int left = align_right_ ? screen.x - width : screen.x;
  SetPos({left, screen.y, left + width, screen.y + height});
  ShowWindow();
  return true;
}

void ToolbarMoreWindow::InitWindow() {
  auto* const root = static_cast<Box*>(GetRoot());
  for (int kind = 0; kind < kToolMore; ++kind) {
    const bool leads = IsToolbarSplitLine(kind) && !buttons_.empty() && kind == buttons_.front();
    GetToolbarButtonByKind(root, kind)->SetVisible(std::ranges::find(buttons_, kind) != buttons_.end() && !leads);
  }
  root->AttachBubbledEvent(kEventClick, [this](const EventArgs& args) {
    // A copy is called, so it outlives the call even if the handler destroys this window.
    const EventCallback clicked = clicked_;
    return !clicked || clicked(args);
  });
  ShowToolbarState(root, toolbar_state_);
}

bool ToolbarMoreWindow::OnKey(const platform::KeyEvent& event) {
  return OnShortcut(event) || WindowEx::OnKey(event);
}

void ToolbarMoreWindow::OnFocus(bool focused) {
  if (!focused) {
    MenuEx::RunWhenClosed(ToWeakCallback([this] {
      if (platform::GetActiveWindow() != GetHandle()) Close(1);  // else it was pressed while the menu was open
    }));
  }
  WindowEx::OnFocus(focused);
}

}  // namespace ui
