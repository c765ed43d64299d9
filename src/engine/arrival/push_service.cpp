/*
 * Keeps the accounts of one service and, from the first registration on, calls the poll callback
 * for each of them at a fixed interval, while Push passes on what a derived service hears.
 */
#include "engine/arrival/push_service.h"

#include "platform/base/log.h"

namespace qx {

PushService::PushService() {
  account_events_.OnAccountRemoved = [this](const entity::AccountMeta& account) { Unregister(account.id); };
}

void PushService::Register(int64_t account) {
  if (!accounts_.insert(account).second) return;
  DoRegister(account);
  if (!timer_.IsRunning()) timer_.StartRepeating(poll_interval_, [this] { StartPoll(); });
}

void PushService::Unregister(int64_t account) {
  if (accounts_.erase(account) > 0) DoUnregister(account);
}

void PushService::Push(int64_t account) const {
  if (push_callback_) push_callback_(account);
}

void PushService::StartPoll() {
  if (accounts_.empty() || !poll_callback_) return;
  VLOG(1) << "Start poll new mail..";
  // The loop runs over a copy, as a callback may unregister an account and so change the set.
  for (const int64_t account : std::set(accounts_)) poll_callback_(account);
}

}  // namespace qx
