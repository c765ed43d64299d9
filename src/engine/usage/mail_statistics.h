#pragma once

#include <cstdint>

#include "entity/mail.h"

// What the flows count of mails. UI thread.
namespace qx {

void CountListedMails(int64_t account_id, const entity::MailMetas& mails);  // those that are new here
// Once for each mail, when its bodies are here: what it brings, unless it is read, a draft, sent or deleted.
void MailReceivedStatistic(int mailbox_type, const entity::Mail& mail);
void CountWrittenMail(const entity::Mail& mail);  // when the user sends it, whatever comes of that
void CountSentMail(const entity::MailMeta& mail);

}  // namespace qx
