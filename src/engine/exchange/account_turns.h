#pragma once

#include <cstdint>
#include <deque>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <string>

#include "platform/base/exit_manager.h"
#include "platform/base/timer.h"
#include "platform/base/weak.h"

namespace qx {

// Each command for a folder, or for the list of them, names the key that the answer to the one before it has brought.
// So whoever lists, fetches, marks, moves or deletes waits for his turn at the folder, and keeps it until the new key
// is stored. Who moves mails has the turn of both folders: of one that is listed meanwhile some servers forget which
// mails they have told of, and never tell then that these are gone. And an account has one turn at a time, unless it
// takes long: a large mail, or a server that does not answer, must not keep the user from his other folders. UI thread.
class AccountTurns {
 public:
  static AccountTurns* GetInstance() { return platform::Lazy<AccountTurns>::Get(); }

  using Folders = std::set<std::string>;  // ids
  using Turn = std::shared_ptr<void>;     // while it lives the folders are its owner's alone
  using Ready = std::function<void(Turn turn)>;
  // urgent: the user waits for it, so it goes before the others. reads: it is the mail that he looks at, and goes
  // before those that he has gone past meanwhile.
  void Wait(int64_t account, const Folders& folders, bool urgent, Ready ready, bool reads = false);

 private:
  struct Waiting {
    Folders folders;
    bool keeps_place;  // whoever comes later waits longer
    Ready ready;
  };
  struct Server {
    std::deque<Waiting> waiting;
    Folders taken;
    std::optional<Folders> speaker;  // those of them for which the others wait
    platform::Timer limit;
  };
  void Next(int64_t account);
  void End(int64_t account, const Folders& folders);

  std::map<int64_t, Server> servers_;  // by account
  platform::WeakBinder weak_;
};

}  // namespace qx
