#include "setup/msg_box.h"

#include "platform/base/task_runner.h"
#include "ui/framework/box.h"

namespace ui {

int MsgBox::DoModal(WindowId parent) {
  if (!Create({.owner = parent})) return kNotShown;
  CenterWindow();
  ActivateWindow();
  return Window::ShowModal();
}

void MsgBox::ShowModal(WindowId parent, ResultCallback callback) {
  result_callback_ = std::move(callback);
  Create({.owner = parent}) ? ShowModalFake() : ActClick(kClosed);
}

void MsgBox::InitWindow() {
  static_cast<Box*>(GetRoot())->AttachBubbledEvent(kEventClick,
                                                   [this](const EventArgs& args) { return OnClick(args); });
  constexpr int kSubjectWidth = 322, kSubjectWidthBesideIcon = 274;
  ShowContent(this, kSubjectWidth, kSubjectWidthBesideIcon);
  FitToContent();
}

bool MsgBox::OnClick(const EventArgs& args) {
  if (const std::optional<int> answer = GetAnswer(args.sender->GetName())) ActClick(*answer);
  return true;
}

bool MsgBox::OnKey(const platform::KeyEvent& event) {
  const std::optional<int> answer = GetAnswer(event, GetFocusControl());
  if (!answer) return InstallerWindowEx::OnKey(event);
  if (!event.repeated) ActClick(*answer);
  return true;
}

void MsgBox::OnClose() {
  ActClick(kClosed);  // by the desktop, unless an answer has led here
  InstallerWindowEx::OnClose();
}

void MsgBox::ActClick(int result) {
  if (std::exchange(answered_, true)) return;
  Close(result);  // first, so that the callback finds the parent enabled
  if (!result_callback_) return;
  platform::TaskRunner::Current()->Post([result, callback = result_callback_] { callback(result); });
}

}  // namespace ui
