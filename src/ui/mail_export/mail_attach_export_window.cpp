/*
 * Exports mails to files one after another and opens a new mail with those files attached.
 * ExportNext and OnExported call each other until nothing is pending, and Finish then writes the
 * mail and closes the window or turns it into a list of failures. The window appears after a
 * delay, so a quick export can end without showing it.
 */
#include "ui/mail_export/mail_attach_export_window.h"

#include "engine/care/mail_export_manager.h"
#include "engine/usage/statistics.h"
#include "platform/files/files.h"
#include "shared/paths.h"
#include "ui/framework/global_resources.h"
#include "ui/framework/label.h"
#include "ui/framework/progress.h"
#include "ui/framework/rich_edit.h"
#include "ui/framework/string_util.h"
#include "ui/mail_export/mail_export_window.h"
#include "ui/mail_write_window/compose.h"

namespace ui {
namespace {

// One for each, so that no name has to make way for that of an earlier file.
std::string MakeFolder() {
  // The parent has to exist before a folder can be made in it. If that fails the result is empty.
  const std::string parent = shared::GetPath(shared::paths::DIR_TMP);
  return platform::CreateFolder(parent) ? platform::CreateTemporaryFolder(parent, "attach-") : "";
}

std::string MakeWindowId() {
  // Counting gives each window its own id, so several exports can run side by side.
  static int count = 0;
  return MailAttachExportWindow::kName + std::to_string(++count);
}

}  // namespace

MailAttachExportWindow::MailAttachExportWindow(int64_t account, const entity::MailMetas& mails)
    : DialogWindow(MakeWindowId(), "mail_export", "mail_attach_export_window.xml"),
      account_(account),
      folder_(MakeFolder()),
      count_(mails.size()),
      pending_(mails) {}

void MailAttachExportWindow::ShowExportWindow() {
  constexpr int64_t kDelayMs = 100;
  delayed_show_.Start(kDelayMs, [this] {
    CenterWindow();
    ShowWindow();
  });
}

void MailAttachExportWindow::InitWindow() {
  SetTextId("STRID_MENU_EXPORT_MAIL_AS_ATTACH");
  // The maximum has to be set first, because ExportNext reports progress right away.
  FindControl<Progress>("migrate_progress_bar")->SetMaxValue(static_cast<int64_t>(count_));
  ExportNext();
}

void MailAttachExportWindow::ExportNext() {
  if (pending_.empty()) return Finish();
  UpdateProgress();
  // Taken from the back, so mails A, B, C are exported as C, B, A, and files_ and failures_ have
  // that order.
  const entity::MailMetaPtr mail = pending_.back();
  pending_.pop_back();
  qx::MailExportManager::GetInstance()->ExportMailForOthers(
      folder_, mail,
      ToWeakCallback([this, mail](bool exported, const std::string& path) { OnExported(mail, exported, path); }));
}

void MailAttachExportWindow::OnExported(const entity::MailMetaPtr& mail, bool exported, const std::string& path) {
  if (exported) {
    files_.push_back(path);
  } else {
    failures_.push_back(mail);
    // Looked up after the failure. Once set it stays, so a single mail without room decides the
    // text for all failures.
    disk_full_ |= !qx::HasRoomFor(*mail, shared::GetPath(shared::paths::DIR_TMP));
  }
  ExportNext();
}

void MailAttachExportWindow::Finish() {
  const WeakFlag alive = GetWeakFlag();
  if (!files_.empty()) WriteMailWithFiles(account_, files_);
  // This window may be destroyed while the new mail opens; from here on members may be touched
  // just if it still lives.
  if (alive.expired()) return;
  // Files that did succeed are attached already; the page tells about the rest.
  if (!failures_.empty()) return ShowExportFailedPage();
  delayed_show_.Stop();
  ShowWindow(false);
  Close(1);
}

void MailAttachExportWindow::UpdateProgress() {
  // Called before the mail is taken out, so it counts finished ones, failed or not: of 3 mails the
  // first shows 0 and the last 2.
  const size_t done = count_ - pending_.size();
  FindControl<Progress>("migrate_progress_bar")->SetValue(static_cast<double>(done));
  FindControl<Label>("label_tips")
      ->SetText(FormatString(GetStringById("STRID_EXPORT_MAIL_PROGRESS_TEXT"), done, count_));
}

void MailAttachExportWindow::ShowExportFailedPage() {
  FindControl("btn_cancel")->SetVisible(false);
  FindControl("btn_ok")->SetVisible(true);
  FindControl("box_progress")->SetVisible(false);
  FindControl("box_failed")->SetVisible(true);
  FindControl<Label>("label_error_tips")
      ->SetText(FormatString(GetStringById(disk_full_ ? "STRID_EXPORT_MAIL_EXPORT_AS_ATTACH_DISK_FULL"
                                                      : "STRID_EXPORT_MAIL_EXPORT_AS_ATTACH_FAILED"),
                             failures_.size()));
  FindControl<RichEdit>("re_failed")->SetText(ListSubjects(failures_));
  FitToContent();
  constexpr int64_t kDelayMs = 500;  // the new mail comes first
  delayed_show_.Start(kDelayMs, [this] {
    CenterWindow();
    ShowWindow();  // after a short export for the first time
    ActivateWindow();
    FindControl("btn_ok")->SetFocus();
  });
}

void MailAttachExportWindow::OnClick(const std::string& name) {
  // Closing doesn't wait for a running export, which is why its answer goes through
  // ToWeakCallback.
  if (name == "btn_cancel" || name == "btn_ok") Close(1);
}

void ExportMailsAsAttachment(int64_t account, const entity::MailMetas& mails) {
  if (mails.empty()) return;
  qx::Statistics::IncreaseCount("op_mail_send_as_attachment_count");
  auto* const window = new MailAttachExportWindow(account, mails);
  if (window->CreateOver(0)) window->ShowExportWindow();
}

}  // namespace ui
