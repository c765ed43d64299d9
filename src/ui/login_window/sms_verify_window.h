#pragma once

#include <functional>
#include <memory>
#include <string>

#include "platform/base/timer.h"
#include "platform/base/weak.h"
#include "protocol/services/sms_verify_client.h"
#include "ui/base/dialog_window.h"

namespace ui {

class RichEdit;

// Asks for the code that the user's phone was sent; when none comes there, the user sends one from the phone. It shows
// once the first code is on its way.
class SMSVerifyWindow final : public DialogWindow {
 public:
  static constexpr char kName[] = "SMSVerifyWindow";
  enum Result { kClosed, kVerified, kSentByUser };  // the last one is the user's word, which the next login tests
  using Callback = std::function<void(int result)>;

  SMSVerifyWindow(std::unique_ptr<protocol::SmsVerifyClient> client, std::string mobile, Callback done);
  void SetBeforeShow(std::function<void()> callback) { before_show_ = std::move(callback); }

 private:
  void InitWindow() override;
  void OnClick(const std::string& name) override;
  bool OnKey(const platform::KeyEvent& event) override;
  void OnFinalMessage() override;

  void ShowAfterSent(int error);
  void SendCode();
  void EnableTimer();
  void CountDown();
  void ShowNormalView();
  void ShowNoSmsView();
  void ShowPhoneSteps();  // how the code comes from the phone

  void OnOk();
  void SetBusy(bool busy);
  void DidVerify(int error);
  void ShowError(int error);  // 0: none
  void Finish(int result);

  const std::unique_ptr<protocol::SmsVerifyClient> client_;
  const std::string mobile_;
  Callback done_;
  std::function<void()> before_show_;
  bool no_sms_ = false;  // the other way
  std::string uplink_code_;
  int countdown_ = 0;  // seconds
  platform::Timer timer_;
  RichEdit* code_ = nullptr;
};

WeakReference<SMSVerifyWindow> ShowSMSVerifyWindow(std::unique_ptr<protocol::SmsVerifyClient> client,
                                                   const std::string& mobile, SMSVerifyWindow::Callback done,
                                                   bool shown_when_locked = false);

// What a window does whose login the maker's mail answers by asking for an SMS: it is hidden while the other one shows.
// Who drops the check ends it.
class SmsCheck {
 public:
  static constexpr int kNoPhone = -1;                // where the code would go is not known
  using Callback = std::function<void(int result)>;  // of SMSVerifyWindow, or kNoPhone

  ~SmsCheck() { Cancel(); }
  void Start(WindowEx* login, const std::string& address, const std::string& cookies, Callback done);
  void Cancel();

 private:
  void DidGetMobile(int error, const std::string& mobile);

  WindowEx* login_ = nullptr;
  WeakReference<SMSVerifyWindow> window_;
  Callback done_;
  std::unique_ptr<protocol::SmsVerifyClient> client_;
  platform::WeakBinder weak_;
};

}  // namespace ui
