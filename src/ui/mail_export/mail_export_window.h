#pragma once

#include <cstdint>
#include <string>

#include "entity/mail_meta.h"
#include "model/notify/delegates.h"
#include "platform/base/timer.h"
#include "ui/base/dialog_window.h"
#include "ui/framework/label.h"

namespace ui {

class Progress;

// Follows the running export of mails to files, which ends with it. It shows itself only when that takes a moment.
class MailExportWindow final : public DialogWindow {
 public:
  static constexpr char kName[] = "MailExportWindow";

  explicit MailExportWindow(int32_t total);
  void ShowExportWindow();

 private:
  void InitWindow() override;
  void OnClick(const std::string& name) override;
  void OnFinalMessage() override;

  void Reset(int32_t total);
  void UpdateProgress(int32_t total, int32_t done, int32_t failed);
  void OnFinished(int32_t done, int32_t failed);

  Progress* bar_ = nullptr;
  Label* tips_ = nullptr;
  Control *ok_ = nullptr, *cancel_ = nullptr;
  const int32_t total_;
  platform::Timer delayed_show_, delayed_close_;
  notify::MailExportNotificationDelegate events_;
};

// The subjects of what could not be exported, each in a line.
std::string ListSubjects(const entity::MailMetas& mails);

// When an export starts. There is only one.
void ShowMailExportWindow(int32_t total);

}  // namespace ui
