#include "ui/msgbox/msg_box.h"

#include "model/cache/accounts.h"
#include "platform/base/task_runner.h"
#include "ui/base/main_window_base.h"
#include "ui/base/window_util.h"
#include "ui/framework/global_resources.h"
#include "ui/framework/label.h"

namespace ui {
namespace {

constexpr int kSubjectWidth = 324, kSubjectWidthBesideIcon = 280;

}  // namespace

void MsgBox::SetTextLink(std::string_view id, std::string text, std::function<void()> clicked) {
  link_text_ = id.empty() ? std::move(text) : GetStringById(id);
  link_callback_ = std::move(clicked);
}

void MsgBox::SetCheckBox(std::string_view id, std::string text, std::function<void(bool)> checked) {
  check_text_ = id.empty() ? std::move(text) : GetStringById(id);
  check_callback_ = std::move(checked);
  if (!GetRoot()) return;
  ShowOptions();
  FitToContent();
}

void MsgBox::CloseOnAccountRemoved() {
  if (const auto accounts = cache::GetAccountIds(); !accounts.empty()) CloseOnAccountEvent(accounts.front());
}

void MsgBox::ShowModal(WindowId parent, ResultCallback callback) {
  result_callback_ = std::move(callback);
  if (Create({.owner = parent, .rect = CalcPopupAnchor(parent)})) ShowAsModal();
}

void MsgBox::ShowAbove(WindowId owner, platform::Show how, ResultCallback callback) {
  result_callback_ = std::move(callback);
  if (!Create({.owner = owner, .rect = CalcPopupAnchor(owner)})) return;
  CenterWindow();
  ShowWindow(true, how);
}

// Without an owner it could hide behind the main window. That of the asker may be about to close, and would take the
// box along.
void MsgBox::Show(ResultCallback callback, platform::Show how) {
  const MainWindowBase* const main = GetMainWindow();
  const bool is_shown = main && platform::IsVisible(main->GetHandle());
  ShowAbove(is_shown ? main->GetHandle() : 0, how, std::move(callback));
}

// Content.

void MsgBox::InitWindow() {
  static_cast<Box*>(GetRoot())->AttachBubbledEvent(kEventClick,
                                                   [this](const EventArgs& args) { return OnClick(args); });
  ShowContent(this, kSubjectWidth, kSubjectWidthBesideIcon);
  ShowOptions();
  FitToContent();
}

// Check box and link stand left of the buttons, or above them where they need more room.
void MsgBox::ShowOptions() {
  if (auto* check = FindControl<CheckBox>("checkbox_item")) {
    check->SetText(check_text_);
    check->SetVisible(!check_text_.empty());
  }
  if (auto* link = FindControl<Button>("btn_textlink")) {
    link->SetText(link_text_);
    link->SetVisible(!link_text_.empty());
  }
  auto *const options = FindControl<Box>("box_options"), *const buttons = FindControl<Box>("box_buttons");
  if (!options || !buttons) return;
  const Size room{ScaleInt(kSubjectWidth), GetMonitorWorkArea(GetHandle()).height()};
  const bool fits = options->EstimateSize(room).width + buttons->EstimateSize(room).width <= room.width;
  buttons->SetMargin(0, fits ? 0 : options->GetFixedHeight(true) + 8, 0, 0);
}

void MsgBox::FitToContent() {
  const Rect place = GetPos(true);
  const Size size = GetInitSize();
  platform::SetSizeLimits(GetHandle(), {}, {});
  SetPos({place.left, place.top, place.left + size.width, place.top + size.height}, true);
  platform::SetSizeLimits(GetHandle(), size, size);  // so that nothing maximises it
}

// The answer.

bool MsgBox::OnClick(const EventArgs& args) {
  const std::string& name = args.sender->GetName();
  if (const std::optional<int> answer = GetAnswer(name)) {
    ActClick(*answer);
  } else if (name == "btn_textlink" && link_callback_) {
    const std::function<void()> clicked = link_callback_;  // it may destroy the box
    clicked();
  }
  return true;
}

// A key that is still held from before the box came answers nothing.
bool MsgBox::OnKey(const platform::KeyEvent& event) {
  const std::optional<int> answer = GetAnswer(event, GetFocusControl());
  if (!answer) return WindowEx::OnKey(event);
  if (!event.repeated) ActClick(*answer);
  return true;
}

void MsgBox::ActClick(int result) {
  if (std::exchange(answered_, true)) return;
  const auto* const check = FindControl<CheckBox>("checkbox_item");
  const bool checked = check && check->IsSelected();
  Close(1);  // first, so that the callbacks find the parent enabled
  platform::TaskRunner::Current()->Post([checked, result, on_check = check_callback_, on_result = result_callback_] {
    if (checked && on_check) on_check(true);
    if (on_result) on_result(result);
  });
}

}  // namespace ui
