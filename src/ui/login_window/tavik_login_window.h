#pragma once

#include <functional>
#include <string>
#include <vector>

#include "platform/base/timer.h"
#include "ui/base/dialog_window.h"
#include "ui/login_window/tavik_login_controller.h"

namespace ui {

class RichEdit;

// How a login to the cloud account ended.
struct TavikLogin {
  enum Result {
    kClosed,
    kAddAccount,      // the user wants to add a mail account first
    kLoggedIn,        // or has one more login now
    kAddThisAccount,  // `address` is to prove who he is, and the client has no account at all
  };
  using Callback = std::function<void(const TavikLogin& login)>;  // once, in a task

  int result = kClosed;
  std::vector<std::string> addresses;  // that belong to the cloud account
  std::string address;
};

// The login to the cloud account: a phone number, then the code that it was sent.
class TavikLoginWindow final : public DialogWindow {
 public:
  static constexpr char kName[] = "TavikLoginWindow";

  // kind: a cache::CloudBinding::Kind; another one than the phone begins with the page of that service.
  TavikLoginWindow(int kind, std::string old_mobile, TavikLogin::Callback done);
  void Begin();  // when it shows

 private:
  void InitWindow() override;
  void OnClick(const std::string& name) override;
  void OnFinalMessage() override;

  void ShowPhoneStep();
  void ShowCodeStep();
  void ShowStep(const char* title, const std::string& subtitle, const char* prompt, const char* icon);
  void StartTime();
  void CountDown();

  void OnLoginClicked();
  void SendCode(const std::string& mobile);
  void DidNotSendCode(const shared::ErrorPtr& error, bool again);
  void LetCodeBeSent();  // without waiting
  void SetBusy(bool busy);
  void DidLogIn(const shared::ErrorPtr& error);
  void FetchRelatedAndFinish();
  void StartThirdLogin(int kind);
  void DidLogInOnPage(const shared::ErrorPtr& error);

  void ShowError(const shared::ErrorPtr& error);
  void ShowErrorText(const std::string& id);  // "": none
  void ShowBindExistsBox();

  void ShowSecurityAuth(const xqp::cloud::BindStep* step);  // null: the user asks for it
  void LetMailsBeRead(bool on);
  void DidProve(int result, const std::string& text, bool asked);
  void OnShowAuthMail(const std::string& address);
  void Finish(TavikLogin login);

  const int kind_;
  const std::string old_mobile_;
  TavikLogin::Callback done_;
  bool waits_for_code_ = false;
  int countdown_ = 0;  // seconds
  platform::Timer timer_;
  TavikLoginController controller_;
  qx::DoneCallback answer_page_;  // of another service, which waits in place of this window
  std::vector<WindowId> held_;    // take input again while the check is open
  RichEdit* edit_ = nullptr;
  platform::WeakBinder weak_;
};

bool HasCloudAccountService();
// With an old mobile the login replaces that one. When a window is open it comes to the front, and `done` hears
// nothing.
void ShowTavikLoginWindow(WindowId owner, int kind, const std::string& old_mobile, TavikLogin::Callback done);

}  // namespace ui
