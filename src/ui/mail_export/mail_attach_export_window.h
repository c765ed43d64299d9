#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "entity/mail_meta.h"
#include "platform/base/timer.h"
#include "ui/base/dialog_window.h"

namespace ui {

// Makes message files of mails, and opens a new mail with them attached. It shows itself only when that takes a moment,
// or when a mail could not be attached.
class MailAttachExportWindow final : public DialogWindow {
 public:
  static constexpr char kName[] = "MailAttachExportWindow";

  MailAttachExportWindow(int64_t account, const entity::MailMetas& mails);
  void ShowExportWindow();
  std::string GetWindowClassName() const override { return kName; }

 private:
  void InitWindow() override;
  void OnClick(const std::string& name) override;

  // The steps, in the order in which they run.
  void ExportNext();
  void OnExported(const entity::MailMetaPtr& mail, bool exported, const std::string& path);
  void Finish();

  void UpdateProgress();
  void ShowExportFailedPage();

  const int64_t account_;
  const std::string folder_;
  const size_t count_;
  entity::MailMetas pending_;  // taken from the end
  std::vector<std::string> files_;
  entity::MailMetas failures_;
  bool disk_full_ = false;
  platform::Timer delayed_show_;
};

void ExportMailsAsAttachment(int64_t account, const entity::MailMetas& mails);

}  // namespace ui
