#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <vector>

#include "entity/mail.h"
#include "entity/mailbox.h"

namespace storage {

class AccountStorage;

// What a transaction did. The UI thread has yet to learn it: qx::PublishMailChanges.
struct MailChanges {
  entity::MailMetas saved;             // new ones, and those with another text
  std::vector<int64_t> removed;        // from the folder that showed them
  std::map<int64_t, int64_t> earlier;  // of a saved draft that has got another id: that of the version before
  std::vector<int64_t> replied, forwarded;
  std::vector<entity::SyncInfo> queued;  // for the server
};

// What a written mail belongs to, by local ids of its own account. 0: none.
struct WrittenMailLinks {
  int64_t type = 0;  // 1: it answers `ref`, 2: it forwards it
  int64_t ref = 0;
  int64_t draft = 0;       // that the user has saved, or opened
  int64_t auto_draft = 0;  // that the client saved by itself: it lies in the local drafts, which nobody sees
};

// Each stores the mail with all ids in the record, in one transaction. False: nothing is stored, and the record is of
// no use any more. QX_DB.
//
// A copy on an IMAP server cannot be written over. So a new version of an uploaded draft is a mail of its own, with its
// own Message-ID, and the old one is deleted here and there; the new one is queued to be uploaded first.
bool SaveDraft(AccountStorage* storage, bool automatic, const std::shared_ptr<entity::Mail>& mail,
               const WrittenMailLinks& links, MailChanges* changes);
// To be sent. Its draft is hidden until the mail is sent or has failed.
bool SaveToOutbox(AccountStorage* storage, const std::shared_ptr<entity::Mail>& mail, const WrittenMailLinks& links,
                  MailChanges* changes);

// Drafts that the user saved while the account had no folder for them lie in the local drafts. Once it has one they
// move there.
bool FileKeptDrafts(AccountStorage* storage, MailChanges* changes);

// Queues a stored mail to be put into its folder on the server, when the server has that folder.
bool QueueUpload(AccountStorage* storage, const entity::MailMeta& mail, const entity::Mailbox& folder,
                 MailChanges* changes);
bool DeleteAutoDraft(AccountStorage* storage, int64_t mail_id);  // no other mail
// Here and, when it is there, on the server.
bool DeleteStoredMail(AccountStorage* storage, int64_t mail_id, MailChanges* changes);

// The first of that type. A default record: none.
entity::Mailbox FindMailboxOfType(AccountStorage* storage, int32_t type);

}  // namespace storage
