#pragma once

#include <cstdint>
#include <memory>
#include <string>

#include "entity/mail.h"

namespace storage {

class AccountStorage;

// Stores a whole mail: row, bodies, attachments, files. LocalId 0 is a new mail; else the stored one is replaced, but a
// record without bodies (headers of a listing) takes none away. Sets every id in the record; after a failure it is as
// it was. QX_DB, inside the caller's transaction: one for each batch of mails. When that fails later, the records have
// ids and files that do not exist: they must not be used again.
bool SaveMail(const std::shared_ptr<entity::Mail>& mail);
bool SaveMail(AccountStorage* storage, const std::shared_ptr<entity::Mail>& mail);
// What SaveMail would do to its texts, on a thread that keeps nobody waiting: for a long one it takes its time. Then
// they are packed.
void PrepareMail(const std::shared_ptr<entity::Mail>& mail);
void PackTexts(entity::Mail* mail);  // calendars stay as they are
// Examines the bodies: which attachments are inline, which links are huge attachments; makes the summary. With a
// storage and a stored mail it also writes what it found. Whoever replaces a body clears HugeAttachmentChecked, or it
// is not examined again. examined: another record of the mail, for which that was done already (ExamineMailBodies).
bool SaveAttachmentsOfMail(AccountStorage* storage, const std::shared_ptr<entity::Mail>& mail,
                           const entity::Mail* examined = nullptr);
// A mail opened from a file, into the local temporary mailbox. Null when it fails.
entity::MailPtr SaveExternalMail(int64_t account_id, const std::shared_ptr<entity::Mail>& mail);

}  // namespace storage
