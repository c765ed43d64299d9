#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <vector>

#include "entity/mailbox.h"
#include "model/lookup/flow_types.h"
#include "storage/mail/mail_meta_provider.h"
#include "storage/mail/server_ids.h"

namespace storage {
class AccountStorage;
}

namespace qx {

// False: the mailbox is gone, or only here. What a server has said of it is out of date then. QX_DB.
bool IsOnServer(storage::AccountStorage* storage, const std::string& mailbox);

// The server has these mails no more. They go here, too, or stay as the user's backup, as the account is set. Store,
// caches, search index and observers learn it. UI thread.
void RemoveVanishedMails(int64_t account, const std::vector<int64_t>& mails, DoneCallback done);
// Its halves, for whoever stores more in the same transaction. kept: as the user's backup.
bool StoreVanishedMails(storage::AccountStorage* storage, const std::vector<int64_t>& mails, bool kept);  // QX_DB
void TellVanishedMails(int64_t account, const std::vector<int64_t>& mails, bool kept);                    // UI thread

// The same for mails that go here in any case.
void RemoveMailsHere(int64_t account, const std::vector<int64_t>& mails, DoneCallback done);

// Of the mails that a server did not have in these places when it was asked for them: those that still are what they
// were then. What the user has moved or changed meanwhile stays. also: on QX_DB, in the same transaction, behind them;
// not when all stay.
using AlsoStore = std::function<bool(storage::AccountStorage* storage)>;
void RemoveMissingMails(int64_t account, std::vector<storage::ServerPlace> missing, DoneCallback done,
                        AlsoStore also = {});
void RemoveMissingMails(const entity::Mailbox& mailbox, const std::vector<storage::UidEntry>& missing,
                        DoneCallback done, AlsoStore also = {});  // IMAP's

// The user has moved these mails, and the server has them no more where they lay: no id will ever come for their rows.
// They vanish, with what is queued for them. What may be the only copy that there ever was stays.
void RemoveLostMails(int64_t account, std::vector<int64_t> mails, DoneCallback done);

}  // namespace qx
