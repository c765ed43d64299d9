/*
 * Hands out turns at folders from one queue for each account. Wait queues a request, Next serves
 * the first one whose folders are all free while nobody speaks, and dropping the last copy of the
 * Turn leads to End, which frees the folders and calls Next again.
 */
#include "engine/exchange/account_turns.h"

#include <algorithm>
#include <utility>

#include "shared/thread_manager.h"

namespace qx {

void AccountTurns::Wait(int64_t account, const Folders& folders, bool urgent, Ready ready, bool reads) {
  std::deque<Waiting>& waiting = servers_[account].waiting;
  // With urgent A and ordinary B waiting, an urgent C goes between them. A read goes there too,
  // but a later read or urgent request goes before it.
  waiting.insert(urgent ? std::ranges::find(waiting, false, &Waiting::keeps_place) : waiting.end(),
                 {folders, urgent && !reads, std::move(ready)});
  Next(account);
}

void AccountTurns::Next(int64_t account) {
  constexpr int64_t kLongestMs = 3000;
  Server& server = servers_[account];
  const auto next = std::ranges::find_if(server.waiting, [&](const Waiting& waiting) {
    return std::ranges::none_of(waiting.folders, [&](const std::string& id) { return server.taken.contains(id); });
  });
  if (server.speaker || next == server.waiting.end()) return;
  const auto [folders, keeps_place, ready] = std::move(*next);
  server.waiting.erase(next);
  server.taken.insert(folders.begin(), folders.end());
  server.speaker = folders;
  // After this the account's others may speak, but the folders stay taken until the Turn is
  // dropped.
  server.limit.Start(kLongestMs, [this, account] {
    servers_[account].speaker.reset();
    Next(account);
  });
  const auto end = weak_.Bind([=, this] { End(account, folders); });
  ready(Turn(this, [end](void*) { shared::PostTaskToMain(end); }));  // who is gone meanwhile drops it
}

void AccountTurns::End(int64_t account, const Folders& folders) {
  Server& server = servers_[account];
  for (const std::string& id : folders) server.taken.erase(id);
  // Once the limit has passed, somebody else may be the speaker, and his time must run on.
  if (server.speaker == folders) {
    server.speaker.reset();
    server.limit.Stop();
  }
  Next(account);
}

}  // namespace qx
