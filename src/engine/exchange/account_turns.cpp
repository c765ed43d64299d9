#include "engine/exchange/account_turns.h"

#include "shared/thread_manager.h"

namespace qx {

void AccountTurns::Wait(int64_t account, bool urgent, Ready ready) {
  const auto [waiting, is_free] = waiting_.try_emplace(account);
  if (is_free) return ready(MakeTurn(account));
  waiting->second.insert(urgent ? waiting->second.begin() : waiting->second.end(), std::move(ready));
}

AccountTurns::Turn AccountTurns::MakeTurn(int64_t account) {
  return Turn(this, [next = weak_.Bind([this, account] { Next(account); })](void*) { shared::PostTaskToMain(next); });
}

void AccountTurns::Next(int64_t account) {
  const auto waiting = waiting_.find(account);
  if (waiting->second.empty()) {
    waiting_.erase(waiting);
    return;
  }
  const Ready ready = std::move(waiting->second.front());
  waiting->second.pop_front();
  ready(MakeTurn(account));  // who is gone meanwhile drops it
}

}  // namespace qx
