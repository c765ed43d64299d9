#pragma once

#include <functional>
#include <string>
#include <vector>

#include "engine/cloud/cloud_service.h"
#include "ui/base/dialog_window.h"
#include "ui/login_window/tavik_security_auth_controller.h"

namespace ui {

class RichEdit;

// What the check has found, in a task. The text: the address of kReadsMail, after which it goes on, the phone number of
// kVerified, the account of kRebuilt.
using SecurityAuthCallback = std::function<void(int result, const std::string& text)>;  // of SecurityAuthView

// The user proves that a cloud account is his: it sends a mail to one of its addresses, and he opens the link there.
class TavikSecurityAuthWindow final : public DialogWindow, private SecurityAuthView {
 public:
  static constexpr char kName[] = "TavikSecurityAuthWindow";

  // step: it has the addresses that he can choose from; null: he names one himself.
  TavikSecurityAuthWindow(const xqp::cloud::BindStep* step, SecurityAuthCallback done);
  TavikSecurityAuthController& controller() { return controller_; }
  void Begin();  // when it shows

 private:
  void InitWindow() override;
  void OnClick(const std::string& name) override;
  void OnFinalMessage() override;

  void ShowError(const shared::ErrorPtr& error) override;
  void EndBusy() override { SetBusy(false); }
  void ShowMailSent(const std::string& address) override;
  void ShowNotVerified() override;
  void OnComplete(Result result, const std::string& account) override;

  void FillAddresses();
  void ShowForm();  // where he begins
  void ShowSentPage(bool show);
  void SetBusy(bool busy);
  void NextStep();
  void ShowErrorText(const std::string& id);  // "": none
  void AskForRebuilding();

  const bool chooses_;
  const std::vector<std::string> addresses_;
  SecurityAuthCallback done_;
  TavikSecurityAuthController controller_;
  RichEdit *mobile_ = nullptr, *email_ = nullptr;
  std::string sent_to_;  // "": no mail yet
};

void ShowTavikSecurityAuthWindow(WindowId owner, SecurityAuthCallback done);
void ShowTavikSecurityAuthWindowForVerify(WindowId owner, const std::string& mobile, const xqp::cloud::BindStep& step,
                                          SecurityAuthCallback done);

}  // namespace ui
