#include "engine/exchange/account_turns.h"

#include <algorithm>
#include <utility>

#include "shared/thread_manager.h"

namespace qx {

void AccountTurns::Wait(const MailboxKey& folder, bool urgent, Ready ready) {
  std::deque<Waiting>& waiting = servers_[folder.account_id].waiting;
  waiting.insert(urgent ? waiting.begin() : waiting.end(), {folder.mailbox_id, std::move(ready)});
  Next(folder.account_id);
}

void AccountTurns::Next(int64_t account) {
  constexpr int64_t kLongestMs = 3000;
  Server& server = servers_[account];
  const auto next = std::ranges::find_if(
      server.waiting, [&](const Waiting& waiting) { return !server.taken.contains(waiting.folder); });
  if (server.speaker || next == server.waiting.end()) return;
  const auto [folder, ready] = std::move(*next);
  server.waiting.erase(next);
  server.taken.insert(folder);
  server.speaker = folder;
  server.limit.Start(kLongestMs, [this, account] {
    servers_[account].speaker.reset();
    Next(account);
  });
  const auto end = weak_.Bind([this, key = MailboxKey(account, folder)] { End(key); });
  ready(Turn(this, [end](void*) { shared::PostTaskToMain(end); }));  // who is gone meanwhile drops it
}

void AccountTurns::End(const MailboxKey& folder) {
  Server& server = servers_[folder.account_id];
  server.taken.erase(folder.mailbox_id);
  if (server.speaker == folder.mailbox_id) {
    server.speaker.reset();
    server.limit.Stop();
  }
  Next(folder.account_id);
}

}  // namespace qx
