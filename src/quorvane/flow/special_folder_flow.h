#pragma once

#include <cstdint>
#include <string>

#include "entity/mailbox.h"
#include "quorvane/flow/detach_flow.h"
#include "shared/error.h"
#include "storage/mail/outgoing_mail.h"

namespace qx {

// Gives an IMAP account the folder for drafts (type 2) or sent mail (3) that its server lacks, and moves there what has
// waited for it. After a failure that waits on: the next such mail tries again.
class SpecialFolderFlow final : public DetachFlow {
 public:
  static void Make(const entity::AccountKey& account, int32_t type);

  SpecialFolderFlow(int64_t account, int32_t type) : account_id_(account), type_(type) {}

 private:
  struct Stored {
    entity::Mailboxes mailboxes;
    storage::MailChanges changes;
  };
  static Stored Store(int64_t account, const std::string& path, char delimiter, int32_t type);  // QX_DB

  void Run();
  void DidCreate(const shared::ErrorPtr& error, const std::string& path, char delimiter);
  void DidStore(const Stored& stored);

  const int64_t account_id_;
  const int32_t type_;
};

}  // namespace qx
