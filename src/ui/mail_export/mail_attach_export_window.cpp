#include "ui/mail_export/mail_attach_export_window.h"

#include "engine/care/mail_export_manager.h"
#include "engine/usage/statistics.h"
#include "platform/files/files.h"
#include "shared/paths.h"
#include "ui/framework/global_resources.h"
#include "ui/framework/label.h"
#include "ui/framework/progress.h"
#include "ui/framework/string_util.h"
#include "ui/mail_write_window/compose.h"

namespace ui {
namespace {

// One for each, so that no name has to make way for that of an earlier file.
std::string MakeFolder() {
  const std::string parent = shared::GetPath(shared::paths::DIR_TMP);
  return platform::CreateFolder(parent) ? platform::CreateTemporaryFolder(parent, "attach-") : "";
}

std::string MakeWindowId() {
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
  FindControl<Progress>("migrate_progress_bar")->SetMaxValue(static_cast<int64_t>(count_));
  ExportNext();
}

void MailAttachExportWindow::ExportNext() {
  if (pending_.empty()) return Finish();
  UpdateProgress();
  const entity::MailMetaPtr mail = pending_.back();
  pending_.pop_back();
  qx::MailExportManager::GetInstance()->ExportMailForOthers(
      folder_, mail, ToWeakCallback([this](bool exported, const std::string& path) { OnExported(exported, path); }));
}

void MailAttachExportWindow::OnExported(bool exported, const std::string& path) {
  if (exported) files_.push_back(path);
  ExportNext();
}

void MailAttachExportWindow::Finish() {
  const WeakFlag alive = GetWeakFlag();
  if (!files_.empty()) WriteMailWithFiles(account_, files_);
  if (alive.expired()) return;
  if (files_.size() < count_) return ShowExportFailedPage(static_cast<int>(count_ - files_.size()));
  delayed_show_.Stop();
  ShowWindow(false);
  Close(1);
}

void MailAttachExportWindow::UpdateProgress() {
  const size_t done = count_ - pending_.size();
  FindControl<Progress>("migrate_progress_bar")->SetValue(static_cast<double>(done));
  FindControl<Label>("label_tips")
      ->SetText(FormatString(GetStringById("STRID_EXPORT_MAIL_PROGRESS_TEXT"), done, count_));
}

void MailAttachExportWindow::ShowExportFailedPage(int failed) {
  FindControl("btn_cancel")->SetVisible(false);
  FindControl("btn_ok")->SetVisible(true);
  FindControl("box_progress")->SetVisible(false);
  FindControl("box_failed")->SetVisible(true);
  FindControl<Label>("label_error_tips")
      ->SetText(FormatString(GetStringById("STRID_EXPORT_MAIL_EXPORT_AS_ATTACH_FAILED"), failed));
  constexpr int64_t kDelayMs = 500;  // the new mail comes first
  delayed_show_.Start(kDelayMs, [this] {
    CenterWindow();
    ActivateWindow();
    FindControl("btn_ok")->SetFocus();
  });
}

void MailAttachExportWindow::OnClick(const std::string& name) {
  if (name == "btn_cancel" || name == "btn_ok") Close(1);
}

void ExportMailsAsAttachment(int64_t account, const entity::MailMetas& mails) {
  if (mails.empty()) return;
  qx::Statistics::IncreaseCount("op_mail_send_as_attachment_count");
  auto* const window = new MailAttachExportWindow(account, mails);
  if (window->CreateOver(0)) window->ShowExportWindow();
}

}  // namespace ui
