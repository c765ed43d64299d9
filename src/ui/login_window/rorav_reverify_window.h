#pragma once

#include <cstdint>
#include <functional>
#include <string>

#include "ui/base/dialog_window.h"
#include "ui/login_window/login_controller.h"
#include "ui/login_window/sms_verify_window.h"

namespace ui {

class RichEdit;

// Takes the new password of an account of the maker's own mail. There is one for each account; its id is the address.
class RoravReverifyWindow final : public DialogWindow {
 public:
  using Callback = std::function<void(bool verified)>;  // once, when it closes

  RoravReverifyWindow(const entity::AccountMeta& account, Callback done);
  void AddCallback(Callback done);  // hears it after the others

 private:
  void InitWindow() override;
  void OnClick(const std::string& name) override;
  bool OnKey(const platform::KeyEvent& event) override;
  void OnFinalMessage() override;

  void DoLogin();
  void DidLogin(const LoginController::Result& result);
  void DidCheckSms(int result);
  void SetBusy(bool busy);
  void ShowError(const std::string& text_id);  // "": none
  void ShowCapsLock();

  const int64_t account_;
  Callback done_;
  LoginController controller_;
  SmsCheck sms_check_;
  RichEdit* password_ = nullptr;
};

void ShowRoravReverifyWindow(int64_t account, RoravReverifyWindow::Callback done,
                             platform::Show how = platform::Show::kNormal);

}  // namespace ui
