/*
 * Gives small windows their id, place and click handling. A caller tries ActivateOpen first and
 * constructs a dialog only when that finds none, as the constructor does not look for an open one.
 */
#include "ui/base/dialog_window.h"

#include "ui/base/window_util.h"
#include "ui/base/windows_manager.h"
#include "ui/framework/box.h"

namespace ui {

DialogWindow::DialogWindow(std::string name, std::string skin_folder, std::string skin_file)
    : skin_folder_(std::move(skin_folder)), skin_file_(std::move(skin_file)) {
  SetWindowId(std::move(name));
}

bool DialogWindow::ActivateOpen(const std::string& name) {
  DialogWindow* const open = WindowsManager::GetInstance()->FindWindow<DialogWindow>(name);
  if (open) open->ActivateWindow();
  return open;
}

bool DialogWindow::CreateOver(WindowId owner, WindowOptions options) {
  options.owner = owner;
  // Replaces any owner and rect that the caller has put into `options`.
  options.rect = CalcPopupAnchor(owner);
  if (!Create(options)) return false;
  // One handler at the root serves all controls; OnClick learns only the name, so names must
  // differ.
  static_cast<Box*>(GetRoot())->AttachBubbledEvent(kEventClick, [this](const EventArgs& args) {
    OnClick(args.sender->GetName());
    return true;
  });
  return true;
}

bool DialogWindow::OnKey(const platform::KeyEvent& event) {
  return OnShortcut(event) || WindowEx::OnKey(event);
}

void DialogWindow::FitToContent() {
  // The top left corner stays: at (100, 50), a size of 300 by 200 ends at (400, 250).
  const Rect place = GetPos(true);
  const Size size = GetInitSize();
  SetPos({place.left, place.top, place.left + size.width, place.top + size.height}, true);
}

}  // namespace ui
