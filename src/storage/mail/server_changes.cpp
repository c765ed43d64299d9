#include "storage/mail/server_changes.h"

#include <algorithm>

#include "storage/mail/account_storage.h"
#include "storage/mail/mail_meta_provider.h"
#include "storage/mail/mailbox_provider.h"
#include "storage/mail/sync_provider.h"

namespace storage {

ServerChanges::ServerChanges(const AccountStorage* storage) : storage_(storage) {
  entity::Mailboxes mailboxes;
  known_ = storage->mailbox_provider()->ReadMailboxes(&mailboxes);
  for (const entity::Mailbox& mailbox : mailboxes) {
    if (mailbox.SyncState == entity::kMadeHere || mailbox.SyncState == entity::kOnServer) on_server_.insert(mailbox.Id);
  }
}

bool ServerChanges::Contains(const entity::SyncInfo& change) const {
  return !known_ || on_server_.contains(change.Mailbox) || IsOnItsWay(change) ||
         on_server_.contains(ReadPresentMailbox(change));
}

// The server has the mail, and will put it into the mailbox when that is there.
bool ServerChanges::IsOnItsWay(const entity::SyncInfo& change) const {
  std::vector<entity::SyncInfo> queued;
  return storage_->sync_provider()->ReadByMail(change.MailId, &queued) &&
         std::ranges::any_of(queued, [&](const entity::SyncInfo& move) {
           return move.Type == entity::kMoveMail && move.MailboxDest == change.Mailbox;
         });
}

// The mailbox may have been renamed since the user made the change.
std::string ServerChanges::ReadPresentMailbox(const entity::SyncInfo& change) const {
  entity::MailMetaPtr mail;
  const bool known = storage_->mailmeta_provider()->GetMailMeta(change.MailId, &mail);
  return known && mail->Mailbox != change.MailboxDest ? mail->Mailbox : change.Mailbox;
}

}  // namespace storage
