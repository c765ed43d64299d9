/*
 * Gives each folder to one owner at a time: an entry in waiting_ means taken, and its queue holds
 * those behind.
 */
#include "engine/exchange/folder_turns.h"

#include "shared/thread_manager.h"

namespace qx {

void FolderTurns::Wait(const MailboxKey& folder, bool urgent, Ready ready) {
  const auto [waiting, is_free] = waiting_.try_emplace(folder);
  if (is_free) return ready(MakeTurn(folder));
  // Later urgent ones pass earlier ones: with a waiting, urgent b and then urgent c give c, b, a.
  waiting->second.insert(urgent ? waiting->second.begin() : waiting->second.end(), std::move(ready));
}

FolderTurns::Turn FolderTurns::MakeTurn(const MailboxKey& folder) {
  // The deleter frees nothing; it posts Next, so that the next owner does not start inside the
  // destructor of this turn.
  return Turn(this, [next = weak_.Bind([this, folder] { Next(folder); })](void*) { shared::PostTaskToMain(next); });
}

void FolderTurns::Next(const MailboxKey& folder) {
  const auto waiting = waiting_.find(folder);
  if (waiting->second.empty()) {
    waiting_.erase(waiting);
    return;
  }
  const Ready ready = std::move(waiting->second.front());
  waiting->second.pop_front();
  ready(MakeTurn(folder));  // who is gone meanwhile drops it
}

}  // namespace qx
