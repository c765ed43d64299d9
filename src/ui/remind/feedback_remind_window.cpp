/*
 * Shows the feedback address with a button that copies it; ShowFeedbackRemindWindow keeps to one
 * such window and brings it back when it is already there.
 */
#include "ui/remind/feedback_remind_window.h"

#include "platform/window/offered_data.h"
#include "shared/service_settings.h"
#include "ui/base/windows_manager.h"
#include "ui/framework/label.h"

namespace ui {

FeedbackRemindWindow::FeedbackRemindWindow() : DialogWindow(kName, "login_window", "feedback_remind_window.xml") {}

void FeedbackRemindWindow::InitWindow() {
  FindControl<Label>("feedback_address")->SetText(shared::GetServiceText("feedback_address"));
  FindControl("btn_copy")->SetFocus();
}

void FeedbackRemindWindow::OnClick(const std::string& name) {
  if (name == "btn_success_copy") Close(1);
  if (name != "btn_copy") return;
  platform::SetClipboard({.text = shared::GetServiceText("feedback_address")});
  // The copy button gives way to one that confirms the copy and closes the window when clicked.
  // Focus moves along, as the old button is now hidden.
  FindControl("btn_copy")->SetVisible(false);
  Control* const copied = FindControl("btn_success_copy");
  copied->SetVisible(true);
  copied->SetFocus();
}

void ShowFeedbackRemindWindow(WindowId owner) {
  auto* window = WindowsManager::GetInstance()->FindWindow<FeedbackRemindWindow>(FeedbackRemindWindow::kName);
  if (!window) {
    window = new FeedbackRemindWindow;
    // A window that is already open skips this and is just centred and shown again.
    if (!window->CreateOver(owner)) return;
  }
  window->CenterWindow();
  window->ShowWindow();
}

}  // namespace ui
