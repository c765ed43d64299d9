#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "entity/mail.h"
#include "entity/mail_content.h"

namespace storage {

class AccountStorage;

// Stores a whole mail: row, bodies, attachments, files. LocalId 0 is a new mail; else the
// stored one is replaced. Sets every id in the record. QX_DB, inside the caller's transaction.
bool SaveMail(const std::shared_ptr<entity::Mail>& mail);
// Examines the HTML bodies: which attachments are inline, which links are huge attachments.
// With a storage and a stored mail it also writes what it found. charset "": the part's own.
bool SaveAttachmentsOfMail(AccountStorage* storage, const std::shared_ptr<entity::Mail>& mail,
                           const std::string& charset = {});
// A mail opened from a file, into the local temporary mailbox. Null when it fails.
entity::MailPtr SaveExternalMail(int64_t account_id, const std::shared_ptr<entity::Mail>& mail);

// UTF-8 text of the first given part. charset: in "" or the user's choice, out the one used.
bool ConvertContentToText(const std::vector<entity::MailContentPtr>& contents, std::string* text, std::string* charset);
// The same as HTML for display and reuse.
bool ConvertContentToHtml(const std::vector<entity::MailContentPtr>& contents, const std::string& charset,
                          std::string* html);

}  // namespace storage
