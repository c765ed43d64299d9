/*
 * Keeps the lock of the client as a record of state, sealed code and failures in memory, and posts
 * copies of it to the database. Locking, unlocking and removing change the record, have it stored,
 * and then tell the observers. AutoLockCheck measures the time since the last input and locks when
 * it is up. RunWhenUnlocked holds tasks back while the client is locked.
 */
#include "engine/lock/app_locker.h"

#include <algorithm>
#include <charconv>

#include "entity/sealed_text.h"
#include "model/cache/accounts.h"
#include "model/settings/config_service_manager.h"
#include "platform/base/command_line.h"
#include "platform/base/log.h"
#include "shared/security.h"
#include "shared/thread_manager.h"
#include "storage/app/app_config_provider.h"
#include "storage/app/main_storage.h"

namespace qx {
namespace {

int ReadIdleTimeout() {
  constexpr int kDefault = 900, kLeast = 30;
  const platform::CommandLine& line = platform::CommandLine::ForProcess();
  if (!line.Has("auto-lock-timeout")) return kDefault;
  const std::string text = line.Value("auto-lock-timeout");
  int seconds = 0;
  std::from_chars(text.data(), text.data() + text.size(), seconds);
  // A value that is no number, or too large for an int, leaves seconds at 0 and so gives 30, as
  // does 10; 600 stays 600. Only a missing switch gives 900.
  return std::max(seconds, kLeast);
}

void WriteLockRecord(const AppLockRecord& record) {
  storage::AppConfigProvider* settings = storage::GetAppConfigProvider();
  if (!settings) return;
  // One transaction, so that state, failure count and code never disagree in the database. An
  // empty sealed code removes the stored one.
  const bool stored = storage::MainStorage::GetInstance()->ExecuteInTransaction([&] {
    return settings->SetLockStatus(record.state) && settings->SetUnlockFailures(record.failures) &&
           (record.sealed_code.empty() ? settings->RemoveLockPassword()
                                       : settings->SetLockPassword(record.sealed_code));
  });
  if (!stored) LOG(ERROR) << "AppLocker: The lock could not be stored";
}

// None: it was sealed elsewhere. Earlier versions took a key that every client has.
std::optional<std::string> OpenCode(const std::string& sealed) {
  std::string code = entity::OpenSealedText(sealed).value_or("");
  if (code.empty()) code = shared::DecryptWithFixedKey(sealed);
  return code.empty() ? std::nullopt : std::optional(code);
}

void StoreHint(std::string_view key, bool shown) {
  config::SetAppBool(key, shown);
  // Without the service the value is set but not written out here.
  if (config::ConfigService* settings = config::GetAppConfigService()) settings->Serialize();
}

}  // namespace

void UnlockTasksExecuter::AddTask(platform::Task task, int thread_index) {
  tasks_.emplace_back(thread_index, std::move(task));
}

void UnlockTasksExecuter::ExecutePendingTasks() {
  // The list is emptied before anything is posted, so a task that is added later waits for the
  // next unlock.
  for (auto& [thread, task] : std::exchange(tasks_, {})) shared::PostTask(thread, std::move(task));
}

AppLocker::AppLocker() : idle_timeout_seconds_(ReadIdleTimeout()) {
  AddObserver(&unlock_tasks_);
  account_events_.OnAccountAdded = account_events_.OnAccountImported =
      account_events_.OnAccountRemoved = [this](const entity::AccountMeta&) { DidChangeAccounts(); };
}

AppLockRecord AppLocker::ReadLockRecord() {
  const storage::AppConfigProvider* settings = storage::GetAppConfigProvider();
  if (!settings) return {};
  return {settings->GetLockStatus(), settings->GetLockPassword(), static_cast<int>(settings->GetUnlockFailures())};
}

bool AppLocker::Start() {
  has_accounts_ = cache::GetAccountCount() > 0;
  if (!IsEnabled()) return true;
  // Also without accounts: one that is activated or imported later must not open without the code.
  record_.state = AppLockRecord::kLocked;
  // Does nothing while there are no accounts, which is why the state is set beforehand.
  Lock();
  return CanAskForCode();
}

bool AppLocker::EnableLock(std::string_view code) {
  // A lock that is already enabled is refused here; ChangeCode replaces its code.
  if (IsEnabled() || code.empty() || !SetCode(code)) return false;
  Notify(&AppLockerObserver::OnAppLockEnabled);
  AutoLockCheck();
  return true;
}

bool AppLocker::CanCheckCode() const {
  return !IsEnabled() || OpenCode(record_.sealed_code);
}

bool AppLocker::ChangeCode(std::string_view code) {
  return !IsLocked() && SetCode(code);
}

bool AppLocker::SetCode(std::string_view code) {
  std::string sealed;
  // An empty code skips the sealing and leaves sealed_code empty. For others both checks come
  // before the record is touched, so a failure leaves the old code and state in force.
  if (!code.empty()) {
    sealed = entity::SealText(code);
    if (sealed.empty() || !CanAskForCode()) return false;
  }
  record_.sealed_code = std::move(sealed);
  record_.state = AppLockRecord::kUnlocked;
  SetAppLock();
  return true;
}

// Answers the state from before the call, also when there is nothing to lock.
int AppLocker::Lock() {
  const int before = record_.state;
  if (!has_accounts_ || !IsEnabled()) return before;
  idle_timer_.Stop();
  record_.state = AppLockRecord::kLocked;
  SetAppLock();
  Notify(&AppLockerObserver::OnAppLocked);
  return before;
}

bool AppLocker::Unlock(std::string_view code, int* failures) {
  // The code is looked at only while the record is locked and a lock is enabled. In other states
  // the call succeeds with any code, and the observers are told all the same.
  if (record_.state == AppLockRecord::kLocked && IsEnabled() && !VerifyCode(code, failures)) return false;
  if (failures) *failures = 0;
  record_.failures = 0;
  record_.state = AppLockRecord::kUnlocked;
  SetAppLock();
  Notify(&AppLockerObserver::OnAppUnlocked);
  AutoLockCheck();
  return true;
}

bool AppLocker::VerifyCode(std::string_view code, int* failures) {
  // A sealed code that cannot be opened gives an empty optional, which equals no string, so even
  // an empty input counts as wrong.
  const bool right = IsEnabled() && OpenCode(record_.sealed_code) == code;
  // A right code is sealed anew, which also brings a record that only the fixed key could open to
  // the present form. If sealing gives nothing, the old one stays.
  if (const std::string sealed = right ? entity::SealText(code) : ""; !sealed.empty()) record_.sealed_code = sealed;
  record_.failures = right ? 0 : record_.failures + 1;
  // Stored after wrong tries too, so that the count outlasts a restart: a third wrong code in a
  // row writes 3, a right one 0.
  SetAppLock();
  if (failures) *failures = record_.failures;
  return right;
}

bool AppLocker::DisableLock(std::string_view code, int* failures) {
  if (IsEnabled() && !VerifyCode(code, failures)) return false;
  if (failures) *failures = 0;
  RemoveLock();
  return true;
}

// Asks for no code; DisableLock checks it before calling. The fresh record drops the sealed code
// and the failures together.
bool AppLocker::RemoveLock() {
  const bool had_code = IsEnabled();
  idle_timer_.Stop();
  record_ = {.state = AppLockRecord::kUnlocked};
  SetAppLock();
  Notify(&AppLockerObserver::OnAppLockDisabled);
  return had_code;
}

void AppLocker::ShowUnlockWindow() const {
  if (IsLocked() && CanAskForCode()) desktop_.show_unlock_window();
}

void AppLocker::RunWhenUnlocked(platform::Task task) {
  // An unlocked client runs the task within this call. Otherwise the wrapper comes back here after
  // the unlock, and queues the task again if the client is locked by then.
  if (!IsLocked()) return task();
  // It is posted, and the client may be locked again before it runs.
  unlock_tasks_.AddTask([task = std::move(task)]() mutable { GetInstance()->RunWhenUnlocked(std::move(task)); },
                        shared::QX_MAIN);
  ShowUnlockWindow();
}

bool AppLocker::GetBalloonTipped() const {
  return config::GetAppBool("BalloonTipped");
}

void AppLocker::SetBalloonTipped(bool shown) {
  StoreHint("BalloonTipped", shown);
}

bool AppLocker::GetLockGuidingBubbled() const {
  return config::GetAppBool("LockGuidingBubbled");
}

void AppLocker::SetLockGuidingBubbled(bool shown) {
  StoreHint("LockGuidingBubbled", shown);
}

// The first account and the last one change what IsLocked answers, and the windows must follow.
void AppLocker::DidChangeAccounts() {
  const bool was_locked = IsLocked();
  has_accounts_ = cache::GetAccountCount() > 0;
  // With a locked record, going from no account to one turns IsLocked from false to true and sends
  // OnAppLocked; losing the last account sends OnAppUnlocked.
  if (IsLocked() != was_locked) {
    Notify(was_locked ? &AppLockerObserver::OnAppUnlocked : &AppLockerObserver::OnAppLocked);
  }
  AutoLockCheck();
}

void AppLocker::AutoLockCheck() {
  if (!has_accounts_ || !IsEnabled() || IsLocked() || !desktop_.idle_ms) return;
  // With 900 s and 840000 ms idle, 60000 ms are left and the timer looks again after a minute.
  // Input in between has lowered the idle time by then, so it is started anew instead of locking.
  // The 64-bit factor keeps a long timeout from overflowing an int.
  const int64_t left_ms = idle_timeout_seconds_ * int64_t{1000} - desktop_.idle_ms();
  if (left_ms > 0) return idle_timer_.Start(left_ms, [this] { AutoLockCheck(); });
  LOG(INFO) << "AppLocker: Auto lock after " << idle_timeout_seconds_ << " timeout since last input.";
  Lock();
}

void AppLocker::SetAppLock() {
  // The task gets a copy, so changes made here before it runs do not reach it.
  shared::PostTaskToDb([record = record_] { WriteLockRecord(record); });
}

void AppLocker::Notify(void (AppLockerObserver::*event)()) {
  observers_.Notify([event](AppLockerObserver& observer) { (observer.*event)(); });
}

}  // namespace qx
