/*
 * Lists the mails behind stored server ids by turning the ids into one set of UIDs and asking for
 * it under the UIDVALIDITY of the entry; of the answer, the error and the mails are passed on.
 */
#include "engine/imap/mail_free_prepare_imap.h"

#include "engine/imap/list_mail_flow_imap.h"
#include "storage/mail/server_ids.h"

namespace qx {

void IMAPMailFreePrepare::List(const std::vector<std::string>& remote_ids, Listed listed) {
  shared::IndexSet uids;
  for (const std::string& remote_id : remote_ids) uids.AddIndex(storage::ParseUid(remote_id));
  ListByUids(entry_->mailbox, entry_->uid_validity, uids, kPriority,
             [listed = std::move(listed)](const shared::ErrorPtr& error, const entity::MailMetas& mails,
                                          const ListMailResult&) { listed(error, mails); });
}

}  // namespace qx
