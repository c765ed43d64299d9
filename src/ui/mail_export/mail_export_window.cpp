/*
 * Shows how an export run by qx::MailExportManager is going; the numbers come from the manager's
 * notifications, which InitWindow binds to Reset, UpdateProgress and OnFinished. Two timers decide
 * what is seen: delayed_show_ holds the window back at the start, delayed_close_ keeps it for a
 * moment, hidden, after a plain success. Failed or rebuilt mails turn the same window into a
 * result page that stays until it is closed.
 */
#include "ui/mail_export/mail_export_window.h"

#include "engine/care/mail_export_manager.h"
#include "shared/visible_text.h"
#include "ui/framework/global_resources.h"
#include "ui/framework/progress.h"
#include "ui/framework/rich_edit.h"
#include "ui/framework/string_util.h"
#include "ui/toast/toast_window.h"

namespace ui {

MailExportWindow::MailExportWindow(int32_t total)
    : DialogWindow(kName, "mail_export", "mail_export_window.xml"), total_(total) {}

void MailExportWindow::ShowExportWindow() {
  constexpr int64_t kDelayMs = 100;
  // OnFinished stops this timer, so an export that succeeds within 100 ms does not make the window
  // flash up.
  delayed_show_.Start(kDelayMs, [this] {
    CenterWindow();
    ShowWindow();
  });
}

void MailExportWindow::InitWindow() {
  SetTextId("STRID_MENU_EXPORT_MAIL");
  bar_ = FindControl<Progress>("migrate_progress_bar");
  tips_ = FindControl<Label>("label_tips");
  ok_ = FindControl("btn_yes");
  cancel_ = FindControl("btn_cancel");
  // Bound after the controls are found, because the handlers use them.
  events_.OnMailExportStarted = [this](int32_t total) { Reset(total); };
  events_.OnMailExportProgress = [this](int32_t total, int32_t done, int32_t failed) {
    UpdateProgress(total, done, failed);
  };
  events_.OnMailExportCanceled = [this](int32_t, int32_t, int32_t) { Close(1); };
  events_.OnMailExportFinished = [this](int32_t, int32_t done, int32_t failed) { OnFinished(done, failed); };
  Reset(total_);
}

void MailExportWindow::Reset(int32_t total) {
  // A new export may begin in the second in which the window waits to close; without this the old
  // timer would close it under the new one.
  delayed_close_.Stop();
  bar_->SetVisible(true);
  ok_->SetVisible(false);
  cancel_->SetVisible(true);
  FindControl("label_rebuilt")->SetVisible(false);
  FindControl("re_failed")->SetVisible(false);
  UpdateProgress(total, 0, 0);
}

void MailExportWindow::UpdateProgress(int32_t total, int32_t done, int32_t failed) {
  bar_->SetMaxValue(total);
  // Failed mails count as handled: with 7 done and 3 failed of 10, the bar still reaches its end.
  bar_->SetValue(done + failed);
  tips_->SetText(FormatString(GetStringById("STRID_EXPORT_MAIL_PROGRESS_TEXT").c_str(), done + failed, total));
}

void MailExportWindow::OnFinished(int32_t done, int32_t failed) {
  const int32_t rebuilt = qx::MailExportManager::GetInstance()->rebuilt();
  if (failed > 0 || rebuilt > 0) {
    delayed_show_.Stop();
    bar_->SetVisible(false);
    ok_->SetVisible(true);
    cancel_->SetVisible(false);
    tips_->SetText(failed > 0 ? FormatString(GetStringById("STRID_EXPORT_MAIL_EXPORT_FINISHED"), done, failed)
                              : GetStringById("STRID_EXPORT_MAIL_EXPORT_SUCCESS"));
    // A full disk takes the place of the number of rebuilt mails, and is told even when that
    // number is 0.
    const bool full = qx::MailExportManager::GetInstance()->disk_full();
    FindControl<Label>("label_rebuilt")
        ->SetText(full ? GetStringById("STRID_EXPORT_MAIL_DISK_FULL")
                       : FormatString(GetStringById("STRID_EXPORT_MAIL_REBUILT"), rebuilt));
    FindControl("label_rebuilt")->SetVisible(full || rebuilt > 0);
    FindControl<RichEdit>("re_failed")->SetText(ListSubjects(qx::MailExportManager::GetInstance()->failures()));
    FindControl("re_failed")->SetVisible(failed > 0);
    FitToContent();
    CenterWindow();
    ShowWindow();  // after a short export for the first time
    ActivateWindow();
    ok_->SetFocus();
    return;
  }
  constexpr int64_t kCloseMs = 1000;
  delayed_show_.Stop();
  ShowWindow(false);
  delayed_close_.Start(kCloseMs, [this] {
    Close(1);
    ShowToast(0, ToastWindow::kIconOk, "STRID_EXPORT_MAIL_EXPORT_SUCCESS");
  });
}

void MailExportWindow::OnClick(const std::string& name) {
  // The window stays open here; OnMailExportCanceled closes it.
  if (name == "btn_cancel") qx::MailExportManager::GetInstance()->Cancel();
  if (name == "btn_yes") Close(1);
}

void MailExportWindow::OnFinalMessage() {
  // Removed before Cancel, whose notification would otherwise call Close on a window that is
  // already going.
  events_.OnMailExportCanceled = nullptr;
  qx::MailExportManager::GetInstance()->Cancel();
  DialogWindow::OnFinalMessage();
}

std::string ListSubjects(const entity::MailMetas& mails) {
  std::string text;
  for (const entity::MailMetaPtr& mail : mails) {
    if (!text.empty()) text += '\n';
    // A subject with nothing visible gets the placeholder, so that each mail keeps its line.
    const std::string subject = shared::KeepVisibleLine(mail->Subject);
    text += subject.empty() ? GetStringById("STRID_MAIL_NO_SUBJECT") : subject;
  }
  return text;
}

void ShowMailExportWindow(int32_t total) {
  // The total is dropped here when a window is open already; that one learns it from
  // OnMailExportStarted.
  if (DialogWindow::ActivateOpen(MailExportWindow::kName)) return;
  auto* const window = new MailExportWindow(total);
  if (window->CreateOver(0)) window->ShowExportWindow();
}

}  // namespace ui
