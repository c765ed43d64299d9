#include "setup/msg_box.h"

#include <algorithm>

#include "platform/base/task_runner.h"
#include "ui/framework/global_resources.h"
#include "ui/framework/label.h"
#include "ui/framework/rich_edit.h"

namespace ui {
namespace {

constexpr int kSubjectWidth = 322, kSubjectWidthBesideIcon = 274;
constexpr const char* kButtons[] = {"btn_close", "btn_yes", "btn_no", "btn_cancel"};             // by result
constexpr const char* kIcons[] = {"", "normal.svg", "correct.svg", "wrong.svg", "warning.svg"};  // by type

}  // namespace

void MsgBox::SetTitleById(std::string_view id) {
  title_ = GetStringById(id);
}

void MsgBox::SetSubjectById(std::string_view id) {
  subject_ = GetStringById(id);
}

void MsgBox::SetButtonTexts(std::string yes_id, std::string no_id, std::string cancel_id) {
  button_ids_ = {std::move(yes_id), std::move(no_id), std::move(cancel_id)};
}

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
  platform::SetTitle(GetHandle(), title_);
  FindControl<Label>("title")->SetText(title_);
  if (icon_type_ != kIconNone) {
    Control* const icon = FindControl("icon_before_content");
    icon->SetVisible(true);
    icon->SetBkImage(icon_type_ > kIconNone && icon_type_ <= kIconWarning ? kIcons[icon_type_] : "");
  }
  auto* const subject = FindControl<RichEdit>("subject");
  subject->SetFixedWidth(icon_type_ == kIconNone ? kSubjectWidth : kSubjectWidthBesideIcon);
  subject->SetText(subject_);
  for (int result = kYes; result <= kCancel; ++result) {
    const std::string& id = button_ids_[result - kYes];
    auto* const button = FindControl<Button>(kButtons[result]);
    button->SetTextId(id);
    button->SetVisible(!id.empty());
  }
  FitToContent();
}

bool MsgBox::OnClick(const EventArgs& args) {
  const auto button = std::ranges::find(kButtons, args.sender->GetName());
  if (button != std::end(kButtons)) ActClick(button - std::begin(kButtons));
  return true;
}

// Return is for the button to which the keys have led, and else for the main one.
bool MsgBox::OnKey(const platform::KeyEvent& event) {
  const bool on_button = dynamic_cast<const Button*>(GetFocusControl());
  if (event.down && (event.key == platform::kKeyEscape || (event.key == platform::kKeyReturn && !on_button))) {
    if (!event.repeated) ActClick(event.key == platform::kKeyEscape ? kClosed : kYes);
    return true;
  }
  return InstallerWindowEx::OnKey(event);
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
