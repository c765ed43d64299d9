/*
 * Decides what follows from the result of a login check. OnAccountVerifyResult marks the account
 * as verified or passes the error to PromptIfVerifyFailed, which marks a refused account as not
 * verified and opens a message box. A choice given to OnVerifyFailedChoice then picks the window
 * for signing in again. Windows are reached through hooks, and observers hear of success and
 * refusal through AccountNotification.
 */
#include "ui/utils/reverify_util.h"

#include "engine/accounts/oauth_switch_status.h"
#include "model/cache/accounts.h"
#include "model/notify/notification_center.h"
#include "platform/base/log.h"
#include "protocol/base/error_code.h"
#include "shared/address_text.h"
#include "shared/mail_domains.h"
#include "ui/base/window_hooks.h"

namespace ui {
namespace {

using notify::AccountNotification;

void Tell(AccountNotification::Kind event, int64_t account) {
  // An account that is no longer in the cache has no meta, and then nobody is told.
  if (const cache::AccountMetaPtr meta = cache::GetAccountMeta(account)) {
    AccountNotification::GetList()->Invoke(event, *meta);
  }
}

void MarkVerified(int64_t account) {
  // The cache comes first, so that an observer who reads it finds the new state.
  cache::UpdateAccountAuthentication(account, true);
  Tell(AccountNotification::kVerified, account);
}

// Each kind of account reports a refused login in its own way. For two of them the domain is
// compared as well, because a bare 1 or 401 could come from elsewhere. A kind not listed here
// gives false.
bool IsRefusedLogin(uint8_t kind, const shared::ErrorPtr& error) {
  if (!error) return false;
  if (kind == entity::kWebmail) return error->domain == "RORAV Login Error Domain" && error->code == 1;
  if (kind == entity::kActiveSync) return error->domain == "Exchange Http Error" && error->code == 401;
  return (kind == entity::kImap || kind == entity::kPop) && IsMailAuthErrorCode(error);
}

template <class Hook, class... Arguments>
void OpenWindow(const Hook& hook, const Arguments&... arguments) {
  // An unset hook leaves only a line in the log.
  if (hook) return hook(arguments...);
  LOG(ERROR) << "There is no window to ask for the login of an account";
}

}  // namespace

bool IsMailAuthErrorCode(const shared::ErrorPtr& error) {
  // The codes below are compared as bare numbers, so database and system errors, which may use the
  // same numbers for other things, are ruled out first.
  if (!error || error->category == shared::Error::kDatabase || error->category == shared::Error::kSystem) return false;
  return error->code == static_cast<uint32_t>(mail::ErrorCode::Authentication) ||
         error->code == static_cast<uint32_t>(mail::ErrorCode::QXAuthConfined);
}

// More than a question: a yes also sends kLoginFailed, so asking twice about one error tells the
// observers twice.
bool IsLoginVerifyError(const entity::AccountKey& account, const shared::ErrorPtr& error) {
  if (!IsRefusedLogin(account.kind, error)) return false;
  Tell(AccountNotification::kLoginFailed, account.id);
  return true;
}

bool PromptIfVerifyFailed(const entity::AccountKey& account, const shared::ErrorPtr& error) {
  if (!IsLoginVerifyError(account, error)) return false;
  // Stored before the box opens, so that whatever runs from the box finds the account marked.
  cache::UpdateAccountAuthentication(account.id, false);
  OpenWindow(GetWindowHooks().show_verify_failed_msg_box, account.id);
  return true;
}

void OnAccountVerifyResult(const entity::AccountKey& account, const shared::ErrorPtr& error) {
  if (error) {
    // An error that is not a refused login, such as a lost connection, leaves the account in the
    // state it had.
    PromptIfVerifyFailed(account, error);
  } else {
    MarkVerified(account.id);
  }
}

void OnAccountVerifyResult(const entity::AccountKey& account, uint32_t code, const std::string& description) {
  OnAccountVerifyResult(account, code == 0 ? nullptr : shared::MakeNetError(code, "Net", description));
}

void OnRoravReverifyDone(bool succeeded, int64_t account) {
  if (succeeded) MarkVerified(account);
}

void OnVerifyFailedChoice(const entity::AccountInfo& account, int result) {
  if (result != 1) return;
  const WindowHooks& hooks = GetWindowHooks();
  // OAuth is tested first, so a QQ account that signs in this way gets the login window and not
  // the web check.
  if (SignsInWithOAuth(account.config)) {
    OpenWindow(hooks.show_relogin_window_modal, account.meta.email);
  } else if (shared::IsQQMailDomain(shared::GetMailDomain(account.meta.email))) {
    OpenWindow(hooks.show_qq_web_reverify_window, account.meta.id);
  } else {
    OpenWindow(hooks.show_server_setting_window, account.meta.id, nullptr);
  }
}

bool SignsInWithOAuth(const entity::AccountConfig& config) {
  constexpr uint8_t kOAuth = 1;
  // Missing server settings count as no OAuth, and so does each type but IMAP and POP.
  if (config.Type == entity::kImap) return config.IMAPServerConfig && config.IMAPServerConfig->verifyMethod == kOAuth;
  return config.Type == entity::kPop && config.POPServerConfig && config.POPServerConfig->verifyMethod == kOAuth;
}

int GetQQLoginSwitch() {
  return qx::OAuthSwitchStatus::GetInstance()->GetQQLoginVariantNow();
}

void OnQQLoginSwitch(const entity::AccountInfo& account, int value) {
  // Every value but kQQLoginByCode leads to the login window.
  if (value == kQQLoginByCode) {
    OpenWindow(GetWindowHooks().show_server_setting_window, account.meta.id, nullptr);
  } else {
    OpenWindow(GetWindowHooks().show_relogin_window_modal, account.meta.email);
  }
}

}  // namespace ui
