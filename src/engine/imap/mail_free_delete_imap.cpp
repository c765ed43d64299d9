#include "engine/imap/mail_free_delete_imap.h"

#include "storage/mail/server_ids.h"

namespace qx {

void IMAPMailFreeDelete::DeleteOnServer(const MailboxSpaceEntry& entry, const std::vector<std::string>& remote_ids,
                                        DoneCallback done) {
  constexpr int kPriority = 1;
  shared::IndexSet uids;
  for (const std::string& remote_id : remote_ids) {
    if (const uint32_t uid = storage::ParseUid(remote_id); uid != 0) uids.AddIndex(uid);
  }
  if (uids.IsEmpty()) return done(nullptr);
  job_ = std::make_unique<IMAPDeleteMailJob>(kPriority);
  job_->Run(context_->account.id, {entry.mailbox.Id, entry.uid_validity}, uids, std::move(done));
}

}  // namespace qx
