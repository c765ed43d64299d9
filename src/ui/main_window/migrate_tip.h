#pragma once

#include <cstdint>
#include <string>

#include "model/notify/delegates.h"
#include "ui/framework/label.h"

namespace ui {

class MainBottomTips;
class Progress;

// Follows the import of an earlier client's data in one of the bottom tips, which it shows and hides itself. When an
// account stops the import, it offers to log in again, to skip the account, and to restart.
class MigrateTip final : public Box {
 public:
  explicit MigrateTip(MainBottomTips* strip);

 private:
  enum Part { kProgress, kError, kSuccess };
  struct Offers {
    bool relaunch = false, reverify = false, ignore = false;
  };

  void DoInit() override;
  void OnClick(const std::string& button);

  void OnMigrateProgress(int stage, const std::string& email, double fraction);
  void OnMigrateFinished(const shared::ErrorPtr& error);
  void OnReverifyAccount(int64_t account);
  void OnIgnoreInvalidAccount(int64_t account);
  void DidIgnoreAccount(bool stored);

  void ShowPart(Part part);
  void ShowProgress(double value);
  void ShowError(const std::string& text, Offers offers);
  void AskForRelaunch(const std::string& text_id);

  MainBottomTips* const strip_;
  Progress* bar_ = nullptr;
  double progress_ = 0;
  bool stopped_ = false;  // by an error
  int64_t failed_account_ = 0;
  notify::AccountNotificationDelegate account_events_;
  notify::MigrateNotificationDelegate import_events_;
};

}  // namespace ui
