/*
 * Holds the texts, icon type and button labels of a message box and copies them into a window's
 * controls, found by name. The setters only store, so they have to run before ShowContent. The two
 * GetAnswer overloads turn a clicked control's name or a key into a result number, or into
 * nothing.
 */
#include "ui/framework/message_box.h"

#include <algorithm>

#include "ui/framework/global_resources.h"
#include "ui/framework/label.h"
#include "ui/framework/rich_edit.h"
#include "ui/framework/window.h"

namespace ui {
namespace {

// The index is the Result value, so the order has to follow the enum.
constexpr const char* kButtons[] = {"btn_close", "btn_yes", "btn_no", "btn_cancel"};             // by result
constexpr const char* kIcons[] = {"", "normal.svg", "correct.svg", "wrong.svg", "warning.svg"};  // by type

}  // namespace

void MessageBox::SetTitleById(std::string_view id) {
  title_ = GetStringById(id);
}

void MessageBox::SetSubjectById(std::string_view id) {
  subject_ = GetStringById(id);
}

void MessageBox::SetButtonTexts(std::string yes_id, std::string no_id, std::string cancel_id) {
  button_ids_ = {std::move(yes_id), std::move(no_id), std::move(cancel_id)};
}

void MessageBox::ShowContent(Window* window, int subject_width, int subject_width_beside_icon) const {
  platform::SetTitle(window->GetHandle(), title_);
  window->FindControl<Label>("title")->SetText(title_);
  if (Control* const icon = window->FindControl("icon_before_content"); icon && icon_type_ != kIconNone) {
    icon->SetVisible(true);
    // SetIconType accepts any int; the range check keeps an unknown type from indexing past the
    // table.
    icon->SetBkImage(icon_type_ > kIconNone && icon_type_ <= kIconWarning ? kIcons[icon_type_] : "");
  }
  auto* const subject = window->FindControl<RichEdit>("subject");
  subject->SetFixedWidth(icon_type_ == kIconNone ? subject_width : subject_width_beside_icon);
  subject->SetText(subject_);
  for (int result = kYes; result <= kCancel; ++result) {
    // The cross has no text, so the ids begin at kYes: kNo, which is 2, reads button_ids_[1].
    const std::string& id = button_ids_[result - kYes];
    auto* const button = window->FindControl<Button>(kButtons[result]);
    button->SetTextId(id);
    button->SetVisible(!id.empty());
  }
}

std::optional<int> MessageBox::GetAnswer(const std::string& clicked) {
  const auto button = std::ranges::find(kButtons, clicked);
  return button == std::end(kButtons) ? std::nullopt : std::optional(static_cast<int>(button - std::begin(kButtons)));
}

// Return is for the button to which the keys have led, and else for the main one.
std::optional<int> MessageBox::GetAnswer(const platform::KeyEvent& event, const Control* focus) {
  if (event.down && event.key == platform::kKeyEscape) return kClosed;
  // A check box does not count as a button here, so Return on it still answers kYes.
  const bool on_button = dynamic_cast<const Button*>(focus) && !dynamic_cast<const CheckBox*>(focus);
  return event.down && event.key == platform::kKeyReturn && !on_button ? std::optional<int>(kYes) : std::nullopt;
}

}  // namespace ui
