/*
 * Shows one mail in its printed form and prints it when the button is clicked. ShowPrintPreview
 * opens the window under an id made from the mail, and InitWindow creates the view, starts it and
 * only then hands it the mail. Keys pressed in the window and keys passed on by the page both end
 * in OnShortcut.
 */
#include "ui/mail_read_window/print_preview_window.h"

#include "ui/framework/box.h"
#include "ui/mail_read_window/mail_read_view.h"
#include "ui/mail_read_window/mail_read_view_controller.h"
#include "ui/mail_write_window/external_mail_holder.h"
#include "ui/utils/mail_window_util.h"
#include "ui/utils/mail_windows.h"

namespace ui {

PrintPreviewWindow::PrintPreviewWindow(const entity::MailMetaPtr& mail)
    : mail_(mail), external_(ExternalMailRegistry::GetInstance()->Find(mail->key())) {
  EnableShadow();
}

void PrintPreviewWindow::InitWindow() {
  CloseOnAccountEvent(mail_->account_id);
  FindControl("btn_print")->AttachClick([this](const EventArgs&) {
    view_->GetController()->Print(mail_->key());
    return true;
  });
  view_ = new MailReadView;
  FindControl<Box>("cef_browser_box")->Add(view_);
  // The view calls this from its own code, so the timer lets that call return before Close runs.
  const auto close = [this] { close_timer_.Start(1, [this] { Close(1); }); };
  view_->Start({.mode = MailReadView::kPrintPage,
                .external = external_ != nullptr,
                .on_key = ToWeakCallback([this](const platform::KeyEvent& event) { return OnShortcut(event); }),
                .on_emptied = ToWeakCallback(close)});
  view_->ShowMail({.fixed_set = true, .data = {.session_type = kConversationSession, .mails = {mail_}}});
  view_->SetFocus();  // the keys scroll
}

bool PrintPreviewWindow::OnKey(const platform::KeyEvent& event) {
  return OnShortcut(event) || WindowEx::OnKey(event);
}

// The null check comes first because both the window id and the constructor dereference the mail.
WindowEx* ShowPrintPreview(const entity::MailMetaPtr& mail) {
  if (!mail) return nullptr;
  return ShowWindowOnce("PrintPreviewWindow", FormatMailWindowId(*mail), false,
                        [&] { return new PrintPreviewWindow(mail); });
}

}  // namespace ui
