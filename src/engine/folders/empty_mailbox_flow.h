#pragma once

#include <cstdint>
#include <optional>

#include "engine/frame/detach_flow.h"
#include "entity/mailbox.h"
#include "model/lookup/flow_types.h"
#include "storage/mail/outgoing_mail.h"

namespace qx {

// Empties a folder of deleted mail or of spam. Its mails go into the local recycle bin, and their deletion is queued
// for the server; then the server is asked to empty the folder, which takes away what was never listed here, too.
//   std::make_shared<EmptyMailBoxFlow>(mailbox, 2)->Start(done);
class EmptyMailBoxFlow final : public DetachFlow {
 public:
  EmptyMailBoxFlow(const entity::Mailbox& mailbox, int priority) : mailbox_(mailbox), priority_(priority) {}
  void Start(DoneCallback completion);  // once

 private:
  struct Emptied {
    uint32_t uid_validity = 0;
    storage::MailChanges changes;
  };
  static std::optional<Emptied> EmptyStore(const entity::Mailbox& mailbox);  // QX_DB; none: failed, all is as it was

  // The steps, in the order in which they run.
  void DidEmptyStore(const std::optional<Emptied>& emptied);
  void Finish(const shared::ErrorPtr& error);

  entity::Mailbox mailbox_;
  const int priority_;
  DoneCallback completion_;
};

}  // namespace qx
