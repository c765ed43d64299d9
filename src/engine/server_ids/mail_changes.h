#pragma once

#include <cstdint>

#include "storage/mail/outgoing_mail.h"

namespace qx {

// Tells caches, search index, the queue for the server and the observers what a transaction did. UI thread.
void PublishMailChanges(int64_t account, const storage::MailChanges& changes);

// Their server does not move these mails: they are in their old folder again, and lists of it show them.
void PublishRestoredMails(int64_t account, const entity::MailMetas& mails);

}  // namespace qx
