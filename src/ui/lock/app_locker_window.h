#pragma once

// The lock code engages before the first window, when the user is away and after sleep; whatever comes from outside (a
// further start, a hotkey, a popup) goes through AppLocker::RunWhenUnlocked. Without a window that asks for the code
// none can be set, and a client that has one refuses to start. A client without accounts is open, and locks when the
// first one comes. Moving the data and tidying the databases do not load the lock: their windows must show no mail.

#include <memory>
#include <set>
#include <string>

#include "engine/accounts/account_verifier.h"
#include "model/cache/accounts.h"
#include "ui/base/dialog_window.h"

namespace ui {

// Asks for the code of the lock, and sets, changes or removes it. Who has forgotten the code, or typed five wrong ones,
// proves himself with the password of one of the accounts instead. There is one window for each purpose; only the one
// that unlocks shows while the client is locked.
class AppLockerWindow final : public DialogWindow {
 public:
  enum Mode { kSetCode = 1, kUnlock = 2, kVerifyAccount = 3, kRemoveLock = 4, kChangeCode = 5 };
  static std::string GetName(Mode purpose);

  explicit AppLockerWindow(Mode purpose);

  void ComeForward();

  bool IsShownWhenLocked() const override { return purpose_ == kUnlock; }
  bool OnKey(const platform::KeyEvent& event) override;
  bool OnText(const platform::TextEvent& event) override;

 private:
  // How an account is checked; the first kind that there is counts.
  enum VerifyKind { kWebmail, kEnterprise, kPassword, kRelogin, kAuthCode };
  static VerifyKind GetVerifyKind(const entity::AccountInfo& account);

  void InitWindow() override;
  void OnClick(const std::string& name) override;
  bool OnCloseRequest() override;
  void Begin();  // with what it was opened for, or the account after too many wrong codes
  void SwitchMode(Mode mode);

  // The code.
  bool IsAskingForCode() const { return mode_ != kVerifyAccount; }
  std::string GetGuideText() const;
  void AskForCode(const std::string& text);  // from the first digit
  void ShowDigits();
  void OnDigit(char digit);
  void OnCode(const std::string& code);
  void OnNewCode(const std::string& code);
  void OnWrongCode();

  // The account.
  void SelectVerifyAccount();
  void ShowAccount();
  void VerifyAccount();
  void OnAccountVerified(bool verified, int result);
  void AskForOtherAccount();

  const Mode purpose_;
  Mode mode_;
  std::string entered_, first_entry_;
  bool changing_ = false;  // the old code was right, and a new one is being set
  cache::AccountInfoPtr account_;
  std::set<int64_t> silent_;  // accounts whose servers did not answer: it may be the turn of another one
  VerifyKind verify_kind_ = kPassword;
  std::unique_ptr<qx::AccountVerifier> verifier_;
};

void ShowAppLockerWindow(WindowId owner, AppLockerWindow::Mode mode);  // 0: a window of its own

}  // namespace ui
