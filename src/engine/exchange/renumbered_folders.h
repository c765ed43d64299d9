#pragma once

#include "entity/mailbox.h"
#include "storage/mail/account_storage.h"

namespace qx {

// A server that has forgotten the client lists all folders anew, and may have given them other ids. Those that have the
// role or the path of before take their new ids, and their mails and all that is queued come along; the mails get new
// ids while they are listed. Folders that are not listed have ids then that the server does not use. QX_DB, in a
// transaction.
bool TakeNewFolderIds(storage::AccountStorage* storage, const entity::Mailboxes& listed,
                      storage::AccountStorage::RenamedMailboxes* renamed);

}  // namespace qx
