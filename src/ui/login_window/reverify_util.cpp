/*
 * Turns the outcome of logins into a mark on the account, a notification and, after a refusal, a
 * question to the user. Errors enter through PromptIfVerifyFailed and refusals without an error
 * object through OnLoginRefused; both meet in MarkRefused, which holds the question back while
 * another window deals with the login or an answer is fresh. The answer goes to
 * OnVerifyFailedChoice, which picks the window by the way the account signs in. The times of the
 * answers are shared state without a lock, so all of this has to stay on the UI thread.
 */
#include "ui/login_window/reverify_util.h"

#include <map>

#include "engine/accounts/log_in.h"
#include "engine/accounts/oauth_switch_status.h"
#include "engine/import/migration_context.h"
#include "entity/account_traits.h"
#include "entity/login_method.h"
#include "entity/migration_context.h"
#include "model/cache/accounts.h"
#include "model/notify/notification_center.h"
#include "model/settings/services.h"
#include "platform/base/time.h"
#include "protocol/base/error_meaning.h"
#include "shared/address_text.h"
#include "shared/mail_domains.h"
#include "ui/base/windows_manager.h"
#include "ui/framework/global_resources.h"
#include "ui/login_window/login_window.h"
#include "ui/login_window/rorav_reverify_window.h"
#include "ui/login_window/server_setting_window.h"
#include "ui/msgbox/msg_box.h"

namespace ui {
namespace {

using notify::AccountNotification;

constexpr int kCheckPriority = 2;

// An account that is no longer in the cache is passed over in silence.
void Tell(AccountNotification::Kind event, int64_t account) {
  if (const cache::AccountMetaPtr meta = cache::GetAccountMeta(account)) {
    AccountNotification::GetList()->Invoke(event, *meta);
  }
}

void MarkVerified(int64_t account) {
  // The cache is updated first, so that an observer of kVerified who reads it finds the new state.
  cache::UpdateAccountAuthentication(account, true);
  Tell(AccountNotification::kVerified, account);
}

// One refused login fails the work on each folder: the user is asked once, and not again as soon as he has said no.
std::map<int64_t, int64_t>& GetAnswerTimes() {
  // Ticks in milliseconds. An entry may lie in the future, where SetLoginAsked puts it while
  // another window is asking.
  static std::map<int64_t, int64_t> times;  // by account
  return times;
}

bool WasJustAsked(int64_t account) {
  constexpr int64_t kQuietMs = 30000;
  const auto answered = GetAnswerTimes().find(account);
  // An answer at 100000 keeps the account quiet up to 129999. For an entry in the future the
  // difference is negative and so below the limit too: the quiet lasts until that time and 30
  // seconds more.
  return answered != GetAnswerTimes().end() && platform::TicksMs() - answered->second < kQuietMs;
}

// Who is typing the new password is not interrupted.
bool IsBeingMended(int64_t account) {
  const cache::AccountMetaPtr meta = cache::GetAccountMeta(account);
  const WindowsManager* const windows = WindowsManager::GetInstance();
  // The server window is looked up by its fixed name, so while it is open it holds back the
  // question for every account. The other two are looked up by address and count for their own
  // account only.
  return windows->FindWindow<ServerSettingWindow>(ServerSettingWindow::kName) ||
         (meta &&
          (windows->FindWindow<LoginWindow>(meta->email) || windows->FindWindow<RoravReverifyWindow>(meta->email)));
}

// The import stops there, and says so.
bool WillImportAsk(int64_t account) {
  const cache::AccountInfoPtr info = cache::GetAccount(account);
  const auto record = info ? info->config.MigrationContext : nullptr;
  return record && record->AsksServerFirst() && !record->allMailsDone &&
         record->currentMigrationType != migration::kTakingMails && qx::GetServices().import->IsRunning();
}

void MarkRefused(int64_t account, platform::Show how) {
  // The mark is set even if the question is held back; the checks below decide only whether the
  // user is disturbed.
  cache::UpdateAccountAuthentication(account, false);
  if (IsBeingMended(account) || WasJustAsked(account) || WillImportAsk(account)) return;
  ShowVerifyFailedMsgBox(account, how);
}

}  // namespace

// Not a pure test: a refusal is also told to the observers. PromptIfVerifyFailed calls it already,
// so using both for one error would tell them twice.
bool IsLoginVerifyError(const entity::AccountKey& account, const shared::ErrorPtr& error) {
  if (mail::MeaningOf(error) != mail::Meaning::kLoginRefused) return false;
  Tell(AccountNotification::kLoginFailed, account.id);
  return true;
}

bool PromptIfVerifyFailed(const entity::AccountKey& account, const shared::ErrorPtr& error) {
  if (!IsLoginVerifyError(account, error)) return false;
  MarkRefused(account.id, platform::Show::kNormal);
  return true;
}

void OnLoginRefused(const entity::AccountMeta& account) {
  Tell(AccountNotification::kLoginFailed, account.id);
  MarkRefused(account.id, platform::Show::kNoActivate);
}

void ShowVerifyFailedMsgBox(int64_t id, platform::Show how) {
  // Repeated here because this function is also open to callers that have not gone through
  // MarkRefused.
  cache::UpdateAccountAuthentication(id, false);
  const cache::AccountInfoPtr account = cache::GetAccount(id);
  if (!account) return;
  if (account->config.RoravServerConfig) {
    return ShowRoravReverifyWindow(
        id,
        [id](bool verified) {
          // Only closing without success counts as an answer. After a verified login no time is
          // noted, so a later refusal may ask at once.
          if (!verified) GetAnswerTimes()[id] = platform::TicksMs();
        },
        how);
  }
  const std::string& address = account->meta.email;
  // The address is the id of the box, which keeps it to one for each account. A repeated refusal
  // brings the open box forward only with kNormal.
  if (auto* const open = WindowsManager::GetInstance()->FindWindow<MsgBox>(address)) {
    return how == platform::Show::kNormal ? open->ActivateWindow() : void();
  }
  // Has to agree with OnVerifyFailedChoice: the button names the server settings just for those
  // accounts that are sent there directly.
  const bool has_servers =
      !SignsInWithOAuth(account->config) && !shared::IsQQMailDomain(shared::GetMailDomain(address));
  auto* const box = new MsgBox;
  box->SetWindowId(address);
  box->SetTitleById("STRID_LOGIN_VERIFY_FAILED");
  box->SetSubject(address + GetStringById("STRID_LOGIN_VERIFY_FAILED_1"));
  box->SetButtonTexts(has_servers ? "STRID_SETTING_SERVER_SETTING" : "STRID_LOGIN_RETRY", "", "STRID_CANCEL");
  box->CloseOnAccountEvent(id);
  const auto answered = [account](int result) {
    // Noted before the choice is carried out, so that refusals arriving while the next window
    // opens do not ask again.
    GetAnswerTimes()[account->meta.id] = platform::TicksMs();
    OnVerifyFailedChoice(*account, result);
  };
  box->Show(answered, how);
}

void SetLoginAsked(int64_t id, LoginQuestion question) {
  constexpr int64_t kLongestMs = 600'000;
  // With the clock at 1000000, kOpen stores 1600000 and WasJustAsked stays true until 1630000.
  // kAnswered overwrites this with the present time, which leaves the usual 30 seconds. The limit
  // lets the question return even if kAnswered never follows.
  GetAnswerTimes()[id] = platform::TicksMs() + (question == LoginQuestion::kOpen ? kLongestMs : 0);
  const cache::AccountMetaPtr account = cache::GetAccountMeta(id);
  if (auto* const open = account ? WindowsManager::GetInstance()->FindWindow<MsgBox>(account->email) : nullptr) {
    open->Destroy();
  }
}

void ReverifyAccount(int64_t id) {
  const cache::AccountInfoPtr account = cache::GetAccount(id);
  // Skips the message box and goes on as after its answer, but notes no answer time.
  if (account) OnVerifyFailedChoice(*account, MsgBox::kYes);
}

void LoginOrVerify(const entity::AccountMeta& meta) {
  qx::LogIn(meta.id, kCheckPriority,
            [key = meta.key()](const shared::ErrorPtr& error) { OnAccountVerifyResult(key, error); });
}

void OnAccountVerifyResult(const entity::AccountKey& account, const shared::ErrorPtr& error) {
  if (error) {
    // An error other than a refusal, such as a lost connection, leaves the mark on the account as
    // it was.
    PromptIfVerifyFailed(account, error);
  } else {
    MarkVerified(account.id);
  }
}

void OnVerifyFailedChoice(const entity::AccountInfo& account, int result) {
  if (result != 1) return;
  // OAuth is tested before the domain, so a QQ address that signs in by token logs in again
  // without the switch being asked.
  if (SignsInWithOAuth(account.config)) {
    ShowReloginWindowModal(account.meta.email);
  } else if (shared::IsQQMailDomain(shared::GetMailDomain(account.meta.email))) {
    ShowQQWebReverifyWindow(account);
  } else {
    ShowServerSettingWindow(account.meta.id);
  }
}

bool SignsInWithOAuth(const entity::AccountConfig& config) {
  // An IMAP server decides alone if there is one; POP is looked at only without it.
  if (const auto* const imap = entity::GetImapServer(config)) return imap->verifyMethod == entity::kByToken;
  const auto* const pop = entity::GetPopServer(config);
  return pop && pop->verifyMethod == entity::kByToken;
}

int GetQQLoginSwitch() {
  return qx::OAuthSwitchStatus::GetInstance()->GetQQLoginVariantNow();
}

void ShowQQWebReverifyWindow(const entity::AccountInfo& account) {
  // The callback holds its own copy of the account, as the reference may have ended by the time
  // the value arrives.
  qx::OAuthSwitchStatus::GetInstance()->GetQQLoginVariant([account](int value) { OnQQLoginSwitch(account, value); });
}

void OnQQLoginSwitch(const entity::AccountInfo& account, int value) {
  if (value == kQQLoginByCode) {
    ShowServerSettingWindow(account.meta.id);
  } else {
    ShowReloginWindowModal(account.meta.email);
  }
}

}  // namespace ui
