#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "model/notify/delegates.h"
#include "platform/base/exit_manager.h"
#include "platform/base/observer_list.h"
#include "platform/base/timer.h"

namespace qx {

class AppLockerObserver {
 public:
  virtual ~AppLockerObserver() = default;
  virtual void OnAppLocked() {}
  virtual void OnAppUnlocked() {}
  virtual void OnAppLockEnabled() {}
  virtual void OnAppLockDisabled() {}  // which unlocks, too
};

// What the lock needs of a desktop.
struct AppLockerDesktop {
  // Opens the window that asks for the code, or brings it to the front. Without it no code can be set.
  std::function<void()> show_unlock_window;
  std::function<int64_t()> idle_ms;  // since the user's last input; without it nothing locks by itself
};

// What app.db keeps of the lock.
struct AppLockRecord {
  enum State : int32_t { kNeverSet, kLocked, kUnlocked };
  int32_t state = kNeverSet;
  std::string sealed_code;  // "": there is no lock
  int failures = 0;         // wrong codes since the last right one
};

// Work that waits for the user's code.
class UnlockTasksExecuter final : public AppLockerObserver {
 public:
  void AddTask(platform::Task task, int thread_index);  // posted there after the next unlock, in this order

 private:
  void OnAppUnlocked() override { ExecutePendingTasks(); }
  void OnAppLockDisabled() override { ExecutePendingTasks(); }
  void ExecutePendingTasks();

  std::vector<std::pair<int, platform::Task>> tasks_;
};

// The lock code of the client. It locks at every start, on request and when the user has been away; its observers
// hide the windows. A client without accounts is never locked. UI thread.
class AppLocker final {
 public:
  static AppLocker* GetInstance() { return platform::Lazy<AppLocker>::Get(); }
  static AppLockRecord ReadLockRecord();  // QX_DB

  void AddObserver(AppLockerObserver* observer) { observers_.Add(observer); }
  void RemoveObserver(AppLockerObserver* observer) { observers_.Remove(observer); }

  void SetDesktop(AppLockerDesktop desktop) { desktop_ = std::move(desktop); }
  void Load(AppLockRecord record) { record_ = std::move(record); }
  // Before the first window. False: there is a code and nothing could ask for it, so the client must not go on.
  bool Start();

  bool CanAskForCode() const { return desktop_.show_unlock_window != nullptr; }
  bool IsEnabled() const { return !record_.sealed_code.empty(); }
  // False: the code was set on another computer, or by another user, and only an account opens the client.
  bool CanCheckCode() const;
  bool IsLocked() const { return has_accounts_ && IsEnabled() && record_.state == AppLockRecord::kLocked; }
  int GetFailedTrials() const { return record_.failures; }
  int idle_timeout_seconds() const { return idle_timeout_seconds_; }

  bool EnableLock(std::string_view code);  // false: there is a code already, or nothing could ask for it
  bool ChangeCode(std::string_view code);  // "": none any more. Tells nobody. False while it is locked
  int Lock();                              // the state before
  // These three count a wrong code; `failures` may be null.
  bool Unlock(std::string_view code, int* failures);
  bool VerifyCode(std::string_view code, int* failures);
  bool DisableLock(std::string_view code, int* failures);
  bool RemoveLock();  // for a user who has proved himself otherwise. False: there was no code

  void ShowUnlockWindow() const;  // nothing unless it is locked
  // At once when it is not locked; else the code is asked for, and the task waits for it.
  void RunWhenUnlocked(platform::Task task);
  UnlockTasksExecuter* GetUnlockTasksExecuter() { return &unlock_tasks_; }

  // Hints that are shown once.
  bool GetBalloonTipped() const;
  void SetBalloonTipped(bool shown);
  bool GetLockGuidingBubbled() const;
  void SetLockGuidingBubbled(bool shown);

 private:
  friend class platform::Lazy<AppLocker>;
  AppLocker();
  void DidChangeAccounts();

  bool SetCode(std::string_view code);
  void AutoLockCheck();
  void SetAppLock();
  void Notify(void (AppLockerObserver::*event)());

  const int idle_timeout_seconds_;
  AppLockerDesktop desktop_;
  AppLockRecord record_;
  bool has_accounts_ = false;
  platform::Timer idle_timer_;
  UnlockTasksExecuter unlock_tasks_;
  platform::ObserverList<AppLockerObserver> observers_;
  notify::AccountNotificationDelegate account_events_;
};

}  // namespace qx
