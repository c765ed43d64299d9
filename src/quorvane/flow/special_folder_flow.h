#pragma once

#include <cstdint>
#include <vector>

#include "entity/mailbox.h"
#include "protocol/imap/imap_folder.h"
#include "protocol/imap/imap_results.h"
#include "quorvane/flow/detach_flow.h"
#include "shared/error.h"
#include "storage/mail/outgoing_mail.h"

namespace qx {

// Gives an IMAP account its folder for drafts (type 2) or sent mail (3): the server may have one that is not known here
// yet, else it gets one. What has waited for the folder moves there. After a failure it waits on: the next such mail
// tries again.
class SpecialFolderFlow final : public DetachFlow {
 public:
  static void Make(const entity::AccountKey& account, int32_t type);  // nothing when there is one

  SpecialFolderFlow(int64_t account, int32_t type) : account_id_(account), type_(type) {}

 private:
  struct Stored {
    entity::Mailboxes mailboxes;
    storage::MailChanges changes;
  };
  static Stored Store(int64_t account, const mail::IMAPFolder& folder, int32_t type);  // QX_DB

  // The steps, in the order in which they run.
  void Run();
  void DidListFolders(const shared::ErrorPtr& error, const std::vector<mail::IMAPFolder>& folders);
  void DidCreateFolder(const shared::ErrorPtr& error, const mail::FoldersResult& result);
  void StoreFolder(const mail::IMAPFolder& folder);
  void DidStoreFolder(const Stored& stored);

  const int64_t account_id_;
  const int32_t type_;
};

}  // namespace qx
