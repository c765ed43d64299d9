#include "ui/mail_write_window/velmark_check.h"

#include <utility>

#include "shared/service_settings.h"
#include "ui/base/window_ex.h"
#include "ui/framework/global_resources.h"
#include "ui/msgbox/msg_box.h"
#include "ui/web_login/velmark_sms_auth_window.h"
#include "ui/webview/page_link.h"

namespace ui {

void VelmarkCheck::Run(int64_t account, Callback done) {
  if (!qx::GetVelmarkCore(account)) return done(nullptr);
  done_ = std::move(done);
  const auto ask_for_sms = [this, account](const std::string& url, const std::string& marker,
                                           const std::string& cookies) { AskForSms(account, url, marker, cookies); };
  observer_ = std::make_unique<qx::VelmarkLoginObserver>(
      account,
      qx::VelmarkLoginObserver::Callbacks{.verified = [this] { Finish(nullptr); },
                                          .need_sms = ask_for_sms,
                                          .need_open_sms = [this] { AskToSwitchOn(); },
                                          .failed = [this](const std::string& message) { ShowFailure(message); }});
  observer_->Start();
}

void VelmarkCheck::AskForSms(int64_t account, const std::string& url, const std::string& marker,
                             const std::string& cookies) {
  const auto did_ask = [this, account, asked = observer_.get()](const std::vector<std::string>& session) {
    qx::VelmarkCore* const core = qx::GetVelmarkCore(account);
    if (core && !session.empty()) core->SetCookies(session);
    if (observer_.get() != asked) return;  // another account's login is awaited by now
    if (session.empty() || !core) return Finish("need sms auth.");
    observer_->Start();
  };
  ShowVelmarkSMSAuthWindow(window_->GetHandle(), account, url, marker, cookies, this, ToWeakCallback(did_ask));
}

void VelmarkCheck::AskToSwitchOn() {
  Tell(GetStringById("STRID_LOGIN_ERROR_VELMARK_NEED_OPEN_SMS"), shared::GetServiceText("pages.enterprise_sign_in"));
  Finish("need open sms auth.");
}

void VelmarkCheck::ShowFailure(const std::string& message) {
  Tell(message.empty() ? GetStringById("STRID_MW_CLOUD_ATTACH_DEFAULT_ERROR")
                       : GetStringById("STRID_MW_CLOUD_ATTACH_ERROR_PREFIX") + message,
       "");
  Finish(message.c_str());
}

void VelmarkCheck::Tell(const std::string& text, const std::string& page) {
  window_->ActivateWindow();
  auto* const box = new MsgBox;
  box->SetTitleById("STRID_TIPS");
  box->SetSubject(text);
  box->SetIconType(MsgBox::kIconWarning);
  page.empty() ? box->SetButtonTexts("STRID_OK", "", "")
               : box->SetButtonTexts("STRID_LOGIN_ERROR_OPEN_WEB_MAIL", "", "STRID_CANCEL");
  box->ShowModal(window_->GetHandle(), [owner = window_->GetHandle(), page](int result) {
    if (result == MsgBox::kYes && !page.empty()) OpenPageLink(owner, page);
  });
}

void VelmarkCheck::Finish(const char* error) {
  constexpr uint32_t kRefused = -1;
  const Callback done = std::exchange(done_, nullptr);
  if (done)
    done(error ? std::make_shared<shared::Error>(shared::Error::kNone, kRefused, kErrorDomain, error) : nullptr);
}

}  // namespace ui
