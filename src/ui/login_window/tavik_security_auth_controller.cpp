#include "ui/login_window/tavik_security_auth_controller.h"

namespace ui {

void TavikSecurityAuthController::RetrieveCloudAccount(const std::string& mobile, const std::string& address) {
  mobile_ = mobile;
  const auto retrieved = [this, address](const shared::ErrorPtr& error, const std::string& muid) {
    window_->EndBusy();
    if (error) return window_->ShowError(error);
    muid_ = muid;
    SendAuthMail(address, true);
  };
  service_->RetrieveCloudAccount(mobile, address, weak_.Bind(retrieved));
}

void TavikSecurityAuthController::SendAuthMail(const std::string& address, bool follows_retrieval) {
  constexpr int kOfferedAddress = 1, kRetrievedAccount = 2;
  const auto sent = [this, address](const shared::ErrorPtr& error, const std::string& verify_code) {
    if (error) return window_->ShowError(error);
    verify_code_ = verify_code;
    window_->ShowMailSent(address);
  };
  service_->SendAuthMail(address, mobile_, muid_, service_->GetDeviceInfoJson(),
                         follows_retrieval ? kRetrievedAccount : kOfferedAddress, weak_.Bind(sent));
}

void TavikSecurityAuthController::CheckAuthStatus() {
  const auto checked = [this](const shared::ErrorPtr& error, bool verified) {
    if (error) return window_->ShowError(error);
    if (!verified) return window_->ShowNotVerified();
    window_->OnComplete(SecurityAuthView::kVerified, mobile_);
  };
  service_->CheckAuthStatus(verify_code_, weak_.Bind(checked));
}

void TavikSecurityAuthController::RebuildCloud() {
  const auto rebuilt = [this](const shared::ErrorPtr& error, const std::string& account) {
    if (error) return window_->ShowError(error);
    window_->OnComplete(SecurityAuthView::kRebuilt, account);
  };
  service_->RebuildCloud(mobile_, service_->GetDeviceInfoJson(), weak_.Bind(rebuilt));
}

}  // namespace ui
