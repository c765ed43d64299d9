#include "engine/imap/mail_free_delete_imap.h"

#include <algorithm>

#include "platform/base/log.h"
#include "storage/mail/server_ids.h"

namespace qx {
namespace {

constexpr int kPriority = 1;

}  // namespace

void IMAPMailFreeDelete::Run() {
  const auto open = std::ranges::find_if(context_->entries, IsOpen);
  open == context_->entries.end() ? DeleteLocalMails() : DeleteRemoteMailboxMails(&*open);
}

void IMAPMailFreeDelete::DeleteRemoteMailboxMails(MailboxSpaceEntry* entry) {
  shared::IndexSet uids;
  for (const std::string& remote_id : GetServerItems(*entry)) {
    if (const uint32_t uid = storage::ParseUid(remote_id); uid != 0) uids.AddIndex(uid);
  }
  if (uids.IsEmpty()) {
    CloseEntry(entry);
    return Run();
  }
  job_ = std::make_unique<IMAPDeleteMailJob>(kPriority);
  job_->Run(context_->account.id, {entry->mailbox.Id, entry->uid_validity}, uids,
            weak_.Bind([this, entry](const shared::ErrorPtr& error) {
              if (error) {
                LOG(ERROR) << "Delete remote mails error " << entity::ToText(entry->mailbox) << ": " << error;
                return Finish(MailSpaceResult::kServerError);
              }
              CloseEntry(entry);
              Run();
            }));
}

}  // namespace qx
