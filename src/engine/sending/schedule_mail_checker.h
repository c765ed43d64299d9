#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <set>
#include <vector>

#include "entity/account.h"
#include "entity/mail_address.h"
#include "model/notify/delegates.h"
#include "platform/base/exit_manager.h"
#include "platform/base/timer.h"
#include "platform/base/weak.h"
#include "platform/sockets/network_monitor.h"
#include "storage/mail/queue_providers.h"

namespace qx {

// Sends drafts when their delivery time has come. One whose time passed while the client was not running stays a
// draft, and the user is told; it waits again when it was only the clock that was ahead. The server of a webmail
// account does all this by itself. UI thread.
class ScheduleMailChecker {
 public:
  using OutdatedCallback = std::function<void(const std::vector<entity::MailKey>& mails)>;
  static ScheduleMailChecker* GetInstance() { return platform::Lazy<ScheduleMailChecker>::Get(); }
  ScheduleMailChecker();

  void AddAccount(entity::AccountKey account);  // reads its schedule, once
  void Stop(int64_t account);
  void Add(int64_t account, int64_t mail, int64_t time_ms);  // after it was stored with that time

  // While the user edits it, a mail does not go.
  void Suspend(int64_t account, int64_t mail);
  void Resume(int64_t account, int64_t mail);

  // For the window that tells of mails that have missed their time. Schedules are read before there is a window: it
  // hears of those found so far at once, or when the client is unlocked. Empty: it has closed.
  void SetOutdatedCallback(OutdatedCallback callback);

  bool IsEmpty();  // no mail waits for its time. Runs a loop of its own while it asks the store
  void Tick();     // by itself every 10 seconds, as long as a mail waits
  void SetNetworkProbe(std::function<platform::ConnectionType()> probe) { probe_ = std::move(probe); }

 private:
  struct AccountSchedule {
    std::map<int64_t, int64_t> mails;  // their times
    std::set<int64_t> suspended;
  };
  void DidLoad(int64_t account, const std::vector<storage::ScheduledMail>& rows);
  void CleanOutdatedMails();
  void DidConfirm(int64_t account, const std::vector<storage::ScheduledMail>& waiting, const std::set<int64_t>& due);

  std::map<int64_t, AccountSchedule> accounts_;
  std::vector<entity::MailKey> outdated_;  // that nobody was told of
  OutdatedCallback outdated_callback_;
  notify::TimeChangedNotificationDelegate clock_events_;
  platform::Timer timer_;
  std::function<platform::ConnectionType()> probe_ = platform::GetConnectionType;
  platform::WeakBinder weak_;
};

}  // namespace qx
