#pragma once

#include <deque>
#include <functional>
#include <map>
#include <memory>

#include "engine/frame/flow_table.h"
#include "platform/base/exit_manager.h"
#include "platform/base/weak.h"

namespace qx {

// Each command for a folder names the key that the answer to the one before it has brought. So whoever lists, fetches,
// marks or deletes there waits for his turn, and keeps it until that key is stored. UI thread.
class FolderTurns {
 public:
  static FolderTurns* GetInstance() { return platform::Lazy<FolderTurns>::Get(); }

  using Turn = std::shared_ptr<void>;  // while it lives the folder is its owner's alone
  using Ready = std::function<void(Turn turn)>;
  // urgent: the user waits for it, so it goes before the others.
  void Wait(const MailboxKey& folder, bool urgent, Ready ready);

 private:
  void Next(const MailboxKey& folder);
  Turn MakeTurn(const MailboxKey& folder);

  std::map<MailboxKey, std::deque<Ready>> waiting_;  // an entry: it is somebody's turn
  platform::WeakBinder weak_;
};

}  // namespace qx
