#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "entity/mail_meta.h"
#include "entity/mailbox.h"
#include "storage/row_scope.h"

namespace storage {

class AccountStorage;

// A mail is its row: (account, LocalId) never changes and is never used again. Its id on the server is an attribute
// that comes, goes and comes back. RemoteId holds, by kind of account, the UID in decimal (IMAP; it counts only with
// the mailbox and its UIDVALIDITY), the ServerId (ActiveSync), the message id (webmail), the UIDL (POP3), "" in memory
// only, or one of the four beside entity::MailMeta.
bool IsValidRemoteId(std::string_view remote_id);  // not empty, none of the four markers
inline constexpr char kHasServerId[] = "RemoteId NOT IN ('','-1','-2','-3','-4')";  // the same, in a query
uint32_t ParseUid(std::string_view remote_id);                                      // 0: it is none

// Where the server has a stored mail.
struct ServerPlace {
  int64_t mail_id = 0;
  std::string mailbox, remote_id;
  uint32_t uid_validity = 0;  // IMAP: the mailbox's, with which the id counts
};

// One mail of a server's listing, before it is stored.
struct ServerCopy {
  std::string remote_id, message_id, sent_id;
  std::optional<std::string> subject;                  // tells apart those without a Message-ID; none: not known
  int64_t orig_date = 0, received_date = 0, size = 0;  // size 0: not known
  // The answer:
  int64_t mail_id = 0;       // the stored mail that this is; 0: new, store it
  bool newly_bound = false;  // the row had been waiting for this id
  bool skip = false;         // the user has moved or deleted it meanwhile: do not store it
};

// All on QX_DB, each in one savepoint.

// What is stored of a message, in whatever folder. One without a Message-ID is known by its size, its subject, its date
// and the time of its arrival, of which the earlier product may have noted another second; never one that was deleted.
bool FindSameMails(AccountStorage* storage, const entity::MailMeta& message, RowScope scope, entity::MailMetas* mails);

// Those that may stand for a mail of that folder, the likeliest first: what lies there, too, and of what a script sends
// within a minute that with the same subject and date. Whoever wrote to himself has what he sent, and what he got, and
// neither stands for the other. Without what was deleted.
bool FindCopies(AccountStorage* storage, const entity::MailMeta& message, const std::string& mailbox,
                entity::MailMetas* copies);

// Matches a listing with the stored mails and gives waiting rows their ids. The ids that were given come back in
// `given`.
bool BindServerCopies(AccountStorage* storage, const std::string& mailbox, std::vector<ServerCopy>* copies,
                      std::vector<ServerPlace>* given);
// The server told the new ids of moved mails (COPYUID, MoveItems).
bool SetMovedRemoteIds(AccountStorage* storage, const std::vector<ServerPlace>& moved);
// The server refuses these queued moves for good: a mail that still lies in the target gets
// its old mailbox and id back; what the user did with it since starts from there.
bool RestoreRefusedMoves(AccountStorage* storage, const std::vector<entity::SyncInfo>& moves);
// Where to fetch a body from: the mail may wait for its move. False: the server has none.
bool GetServerPlace(AccountStorage* storage, int64_t mail_id, ServerPlace* place);
// The mailbox has a new UIDVALIDITY, or its server knows the client no more: its ids are void.
bool ForgetRemoteIds(AccountStorage* storage, const std::string& mailbox, uint32_t uid_validity);
// After the whole listing that follows ForgetRemoteIds: the mails that the server has no more.
bool GetUnboundMails(AccountStorage* storage, const std::string& mailbox, std::vector<int64_t>* mail_ids);

}  // namespace storage
