#pragma once

#include <cstdint>
#include <deque>
#include <functional>
#include <map>
#include <memory>

#include "platform/base/exit_manager.h"
#include "platform/base/weak.h"

namespace qx {

// Each command for a folder, or for the list of them, names the key that the answer to the one before it has brought.
// And of commands for different folders that come together some servers forget which mails they have told of: they
// never tell then that these are gone. So whoever lists, fetches, marks, moves or deletes waits for his turn at the
// server of the account, and keeps it until the new key is stored. UI thread.
class AccountTurns {
 public:
  static AccountTurns* GetInstance() { return platform::Lazy<AccountTurns>::Get(); }

  using Turn = std::shared_ptr<void>;  // while it lives the server is its owner's alone
  using Ready = std::function<void(Turn turn)>;
  // urgent: the user waits for it, so it goes before the others.
  void Wait(int64_t account, bool urgent, Ready ready);

 private:
  void Next(int64_t account);
  Turn MakeTurn(int64_t account);

  std::map<int64_t, std::deque<Ready>> waiting_;  // an entry: it is somebody's turn
  platform::WeakBinder weak_;
};

}  // namespace qx
