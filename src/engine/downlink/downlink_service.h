#pragma once

#include "entity/mail_meta.h"
#include "entity/mailbox.h"
#include "model/lookup/flow_types.h"

namespace qx {

// What other clients did to known mails: in a mailbox, to those that lists have shown, or to chosen ones. UI thread, as
// all here.
void SyncDownlinkMails(const entity::Mailbox& mailbox, int priority, DoneCallback done);
void SyncMailsStatus(const entity::Mailbox& mailbox, const entity::MailMetas& mails, int priority, DoneCallback done);
// The stored mails that the server no longer has.
void SyncDownlinkDeleteMails(const entity::Mailbox& mailbox, int priority, DoneCallback done);

}  // namespace qx
