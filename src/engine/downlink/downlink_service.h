#pragma once

#include "entity/mail_meta.h"
#include "entity/mailbox.h"
#include "model/lookup/flow_types.h"

namespace qx {

// This mailbox has changed on its server, whoever says so: the new mails come, what others did to known ones is done
// here, and who is gone there goes here. UI thread, as all of these.
void BringIntoStep(const entity::Mailbox& mailbox, int priority, DoneCallback done);

// Its second half: what other clients did to known mails, to all of a mailbox or to chosen ones.
void SyncDownlinkMails(const entity::Mailbox& mailbox, int priority, DoneCallback done);
void SyncMailsStatus(const entity::Mailbox& mailbox, const entity::MailMetas& mails, int priority, DoneCallback done);

}  // namespace qx
