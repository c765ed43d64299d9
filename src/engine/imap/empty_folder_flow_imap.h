#pragma once

#include <optional>

#include "engine/frame/detach_flow.h"
#include "entity/mailbox.h"
#include "model/lookup/flow_types.h"
#include "shared/index_set.h"

namespace qx {

// Deletes all messages of a folder on an IMAP server, those that were never listed here, too.
class EmptyFolderFlowImap final : public DetachFlow {
 public:
  EmptyFolderFlowImap(const entity::Mailbox& mailbox, int priority)
      : mailbox_(mailbox), priority_(priority), uid_validity_(mailbox.UidValid) {}
  void Start(DoneCallback done);  // once

 private:
  // The steps, in the order in which they run.
  void ListServerMails();
  void DeleteServerMails();
  void Finish(const shared::ErrorPtr& error);

  // All but the mails that the user has taken out again. None: the server has not told yet which these are.
  std::optional<shared::IndexSet> GetUidsToDelete() const;

  const entity::Mailbox mailbox_;
  const int priority_;
  uint32_t uid_validity_;
  shared::IndexSet on_server_;  // when the user asked: what comes later stays
  bool has_waited_ = false;
  DoneCallback done_;
};

}  // namespace qx
