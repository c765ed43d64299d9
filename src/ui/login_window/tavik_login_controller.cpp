/*
 * Turns a phone number with its code, or the token of another service, into a login of the cloud
 * account. Both ways store kind_ and done_ first, ask the cloud, and as a rule meet in Bind and
 * then DidBind, which stores the binding and reports through done_. After a phone code the cloud
 * may instead want an address proved, which goes out through prove_, or the account rebuilt, which
 * skips Bind.
 */
#include "ui/login_window/tavik_login_controller.h"

#include "engine/cloud/cloud_lifespan.h"
#include "engine/cloud/cloud_login.h"
#include "model/cache/accounts.h"
#include "model/cache/cache_manager.h"
#include "model/notify/notification_center.h"
#include "ui/network/network_status_manager.h"

namespace ui {
namespace {

using enum cache::CloudBinding::Kind;

std::vector<std::string> GetAccountAddresses() {
  std::vector<std::string> addresses;
  for (const cache::AccountInfoPtr& account : cache::GetAccounts()) addresses.push_back(account->meta.email);
  return addresses;
}

}  // namespace

// Tests only the first character and the length, not that the rest are digits. The first test
// wins: an empty string gets the mainland text, while "1380" passes it and fails on its length of
// 4.
std::string TavikLoginController::CheckMobileNumber(const std::string& mobile) {
  constexpr size_t kLength = 11;
  if (!mobile.starts_with('1')) return "STRID_CLOUD_LOGIN_ERR_OLNY_MAINLAND_TEL";
  return mobile.size() == kLength ? "" : "STRID_CLOUD_LOGIN_ERR_INPUT_VALID_TEL";
}

const char* TavikLoginController::GetNetErrorTextId() {
  const bool offline = NetworkStatusManager::GetInstance()->GetConnectionState() == NetworkStatusManager::kOffline;
  return offline ? "STRID_LOGIN_ERROR_NET_LINK" : "STRID_LOGIN_ERROR_DEFAULT";
}

TavikLoginController::TavikLoginController(std::function<void(const xqp::cloud::BindStep& step)> prove)
    : prove_(std::move(prove)), was_logged_in_(qx::HasCloudLogin()) {
  // With the token of an attempt that was given up this one would be a further login of that account.
  if (!cache::GetAppCloudCache()->HasAnyBinding()) qx::ForgetCloudToken();
}

void TavikLoginController::SendSMS(const std::string& mobile, qx::DoneCallback done) {
  // VerifySMS takes no number, so the code is checked against the one stored here last.
  mobile_ = mobile;
  qx::CloudService::SendSMS(mobile, weak_.Bind(std::move(done)));
}

void TavikLoginController::Begin(int kind, qx::DoneCallback done) {
  kind_ = kind;
  done_ = std::move(done);
}

void TavikLoginController::VerifySMS(const std::string& code, qx::DoneCallback done) {
  Begin(kMobile, std::move(done));
  // A copy, so that the answer binds the number that was checked even if SendSMS has stored
  // another one since.
  const std::string mobile = mobile_;
  const auto verified = [this, mobile](const shared::ErrorPtr& error, const xqp::cloud::BindStep& step) {
    if (error) return done_(error);
    if (step.bind_step == qx::CloudService::kProveAddress) return prove_(step);
    if (step.bind_step != qx::CloudService::kRebuild) return Bind({mobile, mobile, ""}, false);
    qx::CloudService::RebuildCloud(mobile, qx::GetDeviceInfoJson(),
                                   weak_.Bind([this](const auto& error, const std::string& account) {
                                     DidBind({account, account, ""}, error);
                                   }));
  };
  qx::CloudService::VerifySMS(mobile, code, GetAccountAddresses(), weak_.Bind(verified));
}

void TavikLoginController::ThirdLogin(int kind, const std::string& access_token, qx::DoneCallback done) {
  Begin(kind, std::move(done));
  const auto checked = [this](const shared::ErrorPtr& error, const xqp::cloud::BindUserInfo& user) {
    error ? done_(error) : Bind({user.openid, user.nickname, user.avatar_url}, false);
  };
  qx::CloudService::ThirdLogin(access_token, qx::GetBindTypeName(kind), weak_.Bind(checked));
}

void TavikLoginController::Bind(const cache::CloudBinding& login, bool force) {
  using enum qx::CloudService::BindType;
  // An old number counts for a phone login only. It also goes before has_any below: with an old
  // number and other bindings the type is kOtherMobile, not kOneMoreLogin.
  const std::string old_mobile = kind_ == kMobile ? old_mobile_ : "";
  const bool has_any = cache::GetAppCloudCache()->HasAnyBinding();
  qx::CloudService::Bind(login.openid,
                         !old_mobile.empty() ? kOtherMobile
                         : has_any           ? kOneMoreLogin
                                             : kFirstLogin,
                         force, old_mobile, weak_.Bind([this, login](const auto& error) { DidBind(login, error); }));
}

void TavikLoginController::RetryBind() {
  if (!login_.openid.empty()) Bind(login_, true);
}

void TavikLoginController::DidBind(const cache::CloudBinding& login, const shared::ErrorPtr& error) {
  // Kept on an error too, because RetryBind sends this same login again, then with force.
  login_ = login;
  if (error) return done_(error);
  // Must be read before SetBinding, after which a first login could no longer be told from a
  // further one.
  const bool goes_on = was_logged_in_ && cache::GetAppCloudCache()->HasAnyBinding();  // else it is a new account
  cache::GetAppCloudCache()->SetBinding(kind_, login);
  if (const std::vector<std::string> addresses = GetAccountAddresses(); !addresses.empty()) {
    qx::CloudService::HandleRelateEmails(addresses, {}, {});
  }
  if (goes_on) {
    notify::CloudNotification::GetList()->Notify(&notify::CloudNotification::Observer::OnCloudBindingsChanged);
  } else {
    qx::CloudLifespan::GetInstance()->AfterLogin(true);
  }
  done_(nullptr);
}

}  // namespace ui
