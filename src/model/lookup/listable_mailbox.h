#pragma once

#include "entity/mailbox.h"

namespace qx {

// The folder exists on the account's server, which can list, search and synchronise it.
bool IsListableRemoteMailbox(const entity::Mailbox& mailbox);
// New mails may come there from the server: such a folder, or the inbox of a POP3 account.
bool CanListNewMails(const entity::Mailbox& mailbox);

}  // namespace qx
