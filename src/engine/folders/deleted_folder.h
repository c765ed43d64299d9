#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "entity/mail_meta.h"
#include "entity/mailbox.h"

namespace storage {
class AccountStorage;
}

namespace qx {

// The server has deleted a folder because the user wanted it. It goes here, too; but what he has begun to take out of
// it meanwhile is in no other place than here now, and stays in its new one. What he, or a rule of his, has begun to
// put into it still lies where it was, and is seen there again. Nothing: it failed. QX_DB.
struct DeletedFolder {
  std::vector<int64_t> removed;  // mails
  entity::MailMetas restored;
};
std::optional<DeletedFolder> DeleteFolderHere(int64_t account, const std::string& mailbox);

// The server has this folder no more, and the user has not asked for that. What only the client has of it stays here
// with it; all of its mails do when the user keeps what servers delete. QX_DB, in a transaction.
bool RemoveVanishedFolder(storage::AccountStorage* storage, const entity::Mailbox& mailbox, bool keep_mails,
                          std::vector<int64_t>* removed_mails);
// Before that, when the server has another folder for drafts: those that it never had do not stay with one that is
// gone, but wait in the local drafts for the next.
bool RescueDrafts(storage::AccountStorage* storage, const entity::Mailbox& mailbox);

}  // namespace qx
