/*
 * Fills the arrow popup with a text, up to three buttons and a check box, and reports one result.
 * ArrowWindow calls InitContent during creation, and SetContent then needs the controls made
 * there. Buttons, Return and close requests all end in RunResult, which gives the callback away
 * with the first result.
 */
#include "ui/tips/arrow_tip_window.h"

#include <algorithm>

#include "ui/framework/global_resources.h"
#include "ui/framework/label.h"
#include "ui/framework/rich_edit.h"
#include "ui/framework/window_builder.h"

namespace ui {

void ArrowTipWindow::InitContent() {
  auto* const page = new VBox;
  content_box_->Add(page);
  BuildBoxFromXml(page, "mail_write_window/arrow_tip_page.xml");
  for (const auto& [name, result] : {std::pair{"btn_yes", kYes}, {"btn_no", kNo}, {"btn_cancel", kCancel}}) {
    FindControl(name)->AttachClick([this, result](const EventArgs&) {
      Answer(result);
      return true;
    });
  }
}

void ArrowTipWindow::SetContent(ResultCallback callback, std::string_view text_id, std::string_view text,
                                std::string_view yes_id, std::string_view no_id, std::string_view cancel_id,
                                std::string_view check_id) {
  callback_ = std::move(callback);
  auto* const content = FindControl<RichEdit>("rchedt_content");
  content->SetText(text_id.empty() ? std::string(text) : GetStringById(text_id));
  // One more: the width is kept for 96 DPI, and must not be rounded down.
  content->SetFixedWidth(std::min(UnscaleInt(content->GetNaturalSize(0).width) + 1, content->GetFixedWidth(true)));
  for (const auto& [name, id] :
       {std::pair{"btn_yes", yes_id}, {"btn_no", no_id}, {"btn_cancel", cancel_id}, {"checkbox_item", check_id}}) {
    auto* const button = FindControl<Button>(name);
    button->SetTextId(id);
    button->SetVisible(!id.empty());
  }
  // With all three ids empty the whole row goes, and a plain hint remains.
  FindControl("box_buttons")->SetVisible(!yes_id.empty() || !no_id.empty() || !cancel_id.empty());
}

// Return is for the button to which the keys have led, and else for the main one. A key that is still held from before
// the question came answers nothing.
bool ArrowTipWindow::OnKey(const platform::KeyEvent& event) {
  const Control* const focus = GetFocusControl();
  // The check box is excluded, so Return on it still answers yes. On another button the key is
  // passed on.
  const bool on_button = dynamic_cast<const Button*>(focus) && !dynamic_cast<const CheckBox*>(focus);
  const bool answers = event.key == platform::kKeyReturn && !on_button && FindControl("btn_yes")->IsVisible();
  if (!event.down || !answers) return OnShortcut(event) || ArrowWindow::OnKey(event);
  if (!event.repeated) Answer(kYes);
  return true;
}

// RunResult reads the check box after Close, so the controls must still exist then.
void ArrowTipWindow::Answer(int result) {
  Close(1);
  RunResult(result);
}

bool ArrowTipWindow::OnCloseRequest() {
  // After an answer callback_ is empty, and this kClosed reaches nobody.
  RunResult(kClosed);
  return false;
}

void ArrowTipWindow::RunResult(int result) {
  const auto* const check = FindControl<CheckBox>("checkbox_item");
  // Emptied before the call, so that a callback which leads back here cannot be run twice. A
  // hidden check box counts as not checked.
  if (const ResultCallback callback = std::exchange(callback_, {})) {
    callback(result, check->IsVisible() && check->IsSelected());
  }
}

}  // namespace ui
