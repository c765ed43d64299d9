#pragma once

#include <cstdint>
#include <memory>
#include <string>

#include "engine/care/mail_space_manager.h"
#include "platform/base/time.h"
#include "ui/base/dialog_window.h"

namespace ui {

// Frees room on the server of one account: the user chooses a period and sees how much its mails take, then they are
// deleted, either there alone or here as well.
class BatchDeletionWindow final : public DialogWindow {
 public:
  static std::string GetName(int64_t account);

  BatchDeletionWindow(const entity::AccountKey& account, entity::Mailboxes mailboxes, bool whole_account);

  Control* CreateControl(const std::string& element) override;

 private:
  using Date = platform::CalendarTime;

  void InitWindow() override;
  void OnClick(const std::string& name) override;
  bool OnCloseRequest() override;

  // The period.
  void OnPeriod(const std::string& key);
  void OnDate(const std::string& box, const Date& date);
  void ShowDates();
  std::string GetPeriodText() const;

  // How much it is.
  void Calculate();
  void OnCalculated(qx::MailSpaceResult result, uint64_t both, uint64_t server);
  void UpdateSizeText();
  void Describe(const std::string& text, bool wrong, bool can_go_on);

  // The deletion.
  qx::MailSpaceMode GetMode() const;
  void AskDelete();
  void StartDeleting();
  void Delete();
  void OnProgress(uint64_t done, uint64_t total);
  void OnDeleted(qx::MailSpaceResult result);

  enum State { kCalculating, kSome, kNothing, kDeleting, kCanRetry, kEnded };

  const entity::AccountKey account_;
  const entity::Mailboxes mailboxes_;
  const bool whole_account_;
  const Date today_;
  std::string period_;
  Date begin_, end_;  // `begin_` counts only when the user chooses the dates
  uint64_t size_both_ = 0, size_server_ = 0, done_bytes_ = 0;
  State state_ = kCalculating;
  std::unique_ptr<qx::MailSpaceManager> manager_;
};

// There is one for each account.
void ShowBatchDeletionWindow(const entity::AccountKey& account, const entity::Mailboxes& mailboxes, bool whole_account);

}  // namespace ui
