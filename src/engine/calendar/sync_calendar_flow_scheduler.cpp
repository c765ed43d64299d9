/*
 * Keeps at most one run for each account and gathers the callbacks of those who wait for it.
 * DelaySync puts them into delayed_, and OnDelayEnded calls Sync, which moves them into a new run
 * in flows_. FollowAccounts feeds DelaySync from account notices, and OnAccountEvent empties both
 * tables for one account.
 */
#include "engine/calendar/sync_calendar_flow_scheduler.h"

#include "engine/calendar/festival_calendar_flow.h"
#include "engine/calendar/sync_calendar_flow.h"
#include "engine/contacts/refused_login.h"
#include "model/cache/accounts.h"
#include "storage/calendar/calendar_provider.h"

namespace qx {
namespace {

constexpr int64_t kDelayMs = 5000;

std::shared_ptr<CalendarRun> MakeRun(int64_t account) {
  if (account == storage::kNoAccount) return std::make_shared<FestivalCalendarFlow>();
  return std::make_shared<SyncCalendarFlow>(account);
}

}  // namespace

void SyncCalendarFlowScheduler::Sync(int64_t account, SyncCalendarCallback callback) {
  if (CalendarRun* const running = flows_.Find(account)) return running->AddCallback(std::move(callback));
  CalendarRun* const run = flows_.Add(account, MakeRun(account));
  // Who waits for the delayed run is served by this one, and the delay is dropped. Callbacks are
  // added before Start, so that they are there however soon the run ends.
  if (auto delayed = delayed_.extract(account)) {
    for (SyncCalendarCallback& waiting : delayed.mapped().callbacks) run->AddCallback(std::move(waiting));
  }
  run->AddCallback(std::move(callback));
  run->Start();
}

void SyncCalendarFlowScheduler::DelaySync(int64_t account, SyncCalendarCallback callback) {
  // Each call begins the five seconds again: calls at 0 and 3 seconds give one run at 8.
  Delayed& delayed = delayed_[account];
  delayed.callbacks.push_back(std::move(callback));
  delayed.timer.Start(kDelayMs, [this, account] { OnDelayEnded(account); });
}

// A run that is under way may have read the changes of this account already.
void SyncCalendarFlowScheduler::OnDelayEnded(int64_t account) {
  // Sync would only join the run under way, so the delay starts over until that one has ended.
  if (!flows_.Find(account)) return Sync(account, {});
  delayed_[account].timer.Start(kDelayMs, [this, account] { OnDelayEnded(account); });
}

void SyncCalendarFlowScheduler::FollowAccounts() {
  if (accounts_) return;
  accounts_ = std::make_unique<notify::AccountNotificationDelegate>();
  const auto follow = [this](const entity::AccountMeta& account) {
    const cache::AccountConfigPtr config = cache::GetAccountConfig(account.id);
    if (config && config->EnableCalendar) DelaySync(account.id, {});
  };
  accounts_->OnAccountLoaded = accounts_->OnAccountAdded = follow;
  accounts_->OnAccountVerified = [follow](const entity::AccountMeta& account) {
    ForgetRefusals(account.id);
    follow(account);
  };
}

void SyncCalendarFlowScheduler::OnAccountEvent(const entity::AccountMeta& account) {
  const shared::ErrorPtr error = MakeNoAccountError("qx::SyncCalendarFlowScheduler");
  std::vector<SyncCalendarCallback> callbacks;
  // Taken out of the table before they are called, because a callback may ask for a sync and so
  // change delayed_.
  if (auto delayed = delayed_.extract(account.id)) callbacks = std::move(delayed.mapped().callbacks);
  for (const SyncCalendarCallback& callback : callbacks) {
    if (callback) callback(error);
  }
  flows_.AbortAccount(account.id, error);
}

}  // namespace qx
