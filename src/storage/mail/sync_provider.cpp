/*
 * Applies the user's changes to the stored mails and, in the same transaction, queues what the
 * server has yet to be told. ApplyAndInsert first brings a change up to date with the mail's row,
 * then either changes the mail and inserts a queue row or, for a mail that exists only here,
 * changes it locally and may queue an upload. Methods that alter queue rows note their ids with
 * Touch, and after the outermost savepoint Publish reads these rows once more and hands them to
 * SyncCacheManager. Initialize has to create the tables before anything else is called.
 */
#include "storage/mail/sync_provider.h"

#include "entity/account_traits.h"
#include "shared/address_text.h"
#include "storage/base/for_each.h"
#include "storage/base/savepoint.h"
#include "storage/mail/account_storage.h"
#include "storage/mail/long_changes.h"
#include "storage/mail/mail_meta_provider.h"
#include "storage/mail/mail_property_provider.h"
#include "storage/mail/mailbox_provider.h"
#include "storage/mail/outgoing_mail.h"
#include "storage/mail/queue_tables.h"
#include "storage/mail/server_ids.h"
#include "storage/mail/sync_cache.h"
#include "storage/mail/uid_providers.h"

namespace storage {
namespace {

// The result points into the given list and is good only as long as that list is unchanged. Null
// stands for an unknown mailbox, which callers have to expect.
const entity::Mailbox* FindMailbox(const entity::Mailboxes& mailboxes, const std::string& id) {
  const auto found = std::ranges::find(mailboxes, id, &entity::Mailbox::Id);
  return found == mailboxes.end() ? nullptr : &*found;
}

entity::SyncInfo MakeSyncInfo(const entity::AccountKey& account, int64_t mail_id, const std::string& remote_id,
                              const std::string& mailbox, entity::SyncType type) {
  return {.account_id = account.id,
          .account_kind = account.kind,
          .MailId = mail_id,
          .RemoteId = remote_id,
          .Mailbox = mailbox,
          .Type = type};
}

// An old mail may have none, and is to get one. A backup has none on purpose.
bool MayBeUploaded(const entity::MailMeta& mail) {
  return mail.Imported == entity::kNothingToUpload && !IsValidRemoteId(mail.RemoteId) &&
         mail.RemoteId != entity::kOnlyHere;
}

// Another device may have put it there since the earlier client last asked.
bool IsThereAlready(MailMetaProvider* mails, const entity::MailMeta& mail) {
  entity::MailMetas copies;
  // A copy counts only in the same mailbox, with the same size and with an id of the server. One
  // that is itself without an id proves nothing about the server.
  return mails->FindSameMessages(mail, RowScope::kLive, &copies) &&
         std::ranges::any_of(copies, [&](const entity::MailMetaPtr& copy) {
           return copy->Mailbox == mail.Mailbox && copy->Size == mail.Size && IsValidRemoteId(copy->RemoteId);
         });
}

}  // namespace

// The type's number is the index, so the table must keep the order of the enum. A result of 0
// means that the type has no opposite, which also holds for each type beyond the end.
entity::SyncType OppositeOf(entity::SyncType type) {
  constexpr entity::SyncType kOpposites[] = {
      {}, entity::kUnstarMail, entity::kStarMail, entity::kUnreadMail, entity::kReadMail};
  return type < std::size(kOpposites) ? kOpposites[type] : entity::SyncType{};
}

bool IsReplayable(const entity::SyncInfo& change) {
  // A change that waits for its id is kept, since the id will come. An empty RemoteId is how other
  // methods say that nothing is left to do on the server.
  if (change.Type == entity::kSaveDraft || change.RemoteId == entity::kIdOnItsWay || IsValidRemoteId(change.RemoteId))
    return true;
  // The next listing of the mailbox finds it again.
  return change.RemoteId == entity::kIdLost && !entity::TraitsOf(change.account_kind).keeps_ids;
}

// Corrects later changes of a mail after a refused move, and has to be given them in the order of
// the queue. Say the move was from A to B and believed_ is B: a star in B becomes one in A with
// the old id. A move from B to C becomes one from A to C and ends the correction; a move from B
// back to A is needless, and changes in A after it still get the old id.
RefusedMove::Result RefusedMove::Correct(entity::SyncInfo* change) {
  if (believed_.empty() || change->Mailbox != believed_) return kKept;
  change->Mailbox = move_.Mailbox;
  change->RemoteId = move_.RemoteId;
  if (!IsLeaving(*change)) return kCorrected;
  const bool needless = change->Type == entity::kMoveMail && change->MailboxDest == move_.Mailbox;
  believed_ = needless ? move_.Mailbox : "";
  return needless ? kNeedless : kCorrected;
}

entity::SyncInfo MakeMoveSyncInfo(const entity::AccountKey& account, int64_t mail_id, const std::string& remote_id,
                                  const std::string& mailbox, const std::string& target) {
  entity::SyncInfo change = MakeSyncInfo(account, mail_id, remote_id, mailbox, entity::kMoveMail);
  change.MailboxDest = target;
  return change;
}

entity::SyncInfo MakeReadSyncInfo(const entity::AccountKey& account, int64_t mail_id, const std::string& remote_id,
                                  const std::string& mailbox, bool read) {
  return MakeSyncInfo(account, mail_id, remote_id, mailbox, read ? entity::kReadMail : entity::kUnreadMail);
}

entity::SyncInfo MakeStarSyncInfo(const entity::AccountKey& account, int64_t mail_id, const std::string& remote_id,
                                  const std::string& mailbox, bool starred) {
  return MakeSyncInfo(account, mail_id, remote_id, mailbox, starred ? entity::kStarMail : entity::kUnstarMail);
}

SyncProvider::SyncProvider(AccountStorage* storage, Connection2* connection)
    : storage_(storage),
      connection_(connection),
      table_(std::make_unique<SyncTable>(connection, storage->account().kind)),
      begun_moves_(std::make_unique<BegunMoveTable>(connection)),
      long_changes_(std::make_unique<LongChanges>(connection)) {}

SyncProvider::~SyncProvider() = default;

bool SyncProvider::Initialize() {
  return table_->CreateTable() && begun_moves_->CreateTable() && long_changes_->CreateTable();
}

// Null when the account has no storage, as may happen to a task that was posted before the account
// was closed.
SyncProvider* GetSyncProvider(int64_t account_id) {
  const AccountStorage* storage = GetAccountStorage(account_id);
  return storage ? storage->sync_provider() : nullptr;
}

// A full set replaces what the cache knows of stored rows. If reading fails nothing is sent,
// because an empty list would make the cache drop them all.
void SyncProvider::PublishAll() {
  SyncRows rows{.all = true};
  if (ReadAll(&rows.rows)) SyncCacheManager::Publish(storage_->account().id, std::move(rows));
}

// Notes only the id. Whether the row was added, changed or deleted is found out by Publish, so a
// deletion is reported in the same way.
void SyncProvider::Touch(int64_t local_id) {
  touched_.insert(local_id);
  ScheduleToPublish();
}

void SyncProvider::ScheduleToPublish() {
  // The flag lets one outermost savepoint publish once, however many rows are touched in it.
  // Publish clears it again.
  if (!std::exchange(publishes_, true))
    ScopedSavepoint::RunAfterOutermost(connection_, [this](bool committed) { Publish(committed); });
}

// Has to run before the update or deletion it belongs to: afterwards the condition may no longer
// match the rows.
bool SyncProvider::TouchWhere(const std::string& where, const std::string& value) {
  const StatementPtr statement = table_->PrepareSelect({"LocalId"}, where);
  return statement && statement->BindText(0, value) &&
         ReadRows(statement.get(), [&](const Statement& row) { Touch(row.GetInt64(0)); });
}

bool SyncProvider::TouchByMail(int64_t mail_id, entity::SyncType type) {
  const StatementPtr statement = table_->PrepareSelect({"LocalId"}, "WHERE MailId=? AND Type=?");
  return statement && BindValues(statement.get(), 0, mail_id, type) &&
         ReadRows(statement.get(), [&](const Statement& row) { Touch(row.GetInt64(0)); });
}

// Reads what is there now: of what was touched a part may have been rolled back. What could not be read, or was rolled
// back whole, is read with the next.
void SyncProvider::Publish(bool committed) {
  // Cleared first, even after a rollback, or no later change would schedule another Publish.
  publishes_ = false;
  // Taken out before the test for a rollback, unlike touched_: if the ids were not voided after
  // all, the cache must not forget them with a later commit.
  SyncRows changed{.rebuilt_mailboxes = std::exchange(rebuilt_mailboxes_, {})};
  if (!committed) return;
  std::set<int64_t> touched = std::exchange(touched_, {});
  const StatementPtr statement = table_->PrepareSelectRecords("WHERE LocalId=?");
  // In one transaction: to begin one takes longer than to read a row.
  connection_->RunInSavepoint([&] {
    // An id leaves the set once it was read. If 4 and 5 were touched and 5 has been deleted, the
    // row of 4 goes to `rows`, while 5 adds no row and goes to `gone`. One that can't be read
    // stays in the set.
    std::erase_if(touched, [&](int64_t id) {
      const size_t known = changed.rows.size();
      if (statement) statement->Reset();
      if (!statement || !statement->BindInt64(0, id) || !ReadChanges(statement.get(), &changed.rows)) return false;
      if (changed.rows.size() == known) changed.gone.push_back(id);
      return true;
    });
    if (statement) statement->Reset();
    return true;
  });
  // What could not be read goes back to wait for the next Publish; this alone does not schedule
  // one.
  touched_.merge(touched);
  SyncCacheManager::Publish(storage_->account().id, std::move(changed));
}

// The table is asked only while last_id_ is 0; from then on the number counts up in memory. With
// 12 as the highest id the next is 13, and even if row 13 is deleted the one after is 14. A new
// provider starts from the table again, so it may give out 13 once more.
bool SyncProvider::MakeId(int64_t* id) {
  if (last_id_ == 0 && !ReadFirstValue(table_->PrepareSelect({"IFNULL(MAX(LocalId),0)"}).get(), &last_id_))
    return false;
  *id = ++last_id_;
  return true;
}

// LocalId rises with each insertion, so this order is that in which the changes were queued. After
// a failure the list is empty, never half filled.
bool SyncProvider::Read(const std::string& where, int64_t value, std::vector<entity::SyncInfo>* changes) {
  changes->clear();
  const StatementPtr statement = table_->PrepareSelectRecords(where + " ORDER BY LocalId ASC");
  const bool read = statement && statement->BindInt64(0, value) && ReadChanges(statement.get(), changes);
  if (!read) changes->clear();
  return read;
}

// Appends without clearing, which lets Publish gather many rows in one list and see by its size
// whether a row was there. The account's id and kind are filled in from the storage.
bool SyncProvider::ReadChanges(Statement* statement, std::vector<entity::SyncInfo>* changes) {
  return ReadRows(statement, [&](const Statement& row) {
    entity::SyncInfo& change = changes->emplace_back();
    table_->ReadRecord(row, &change);
    change.account_id = storage_->account().id;
    change.account_kind = storage_->account().kind;
  });
}

bool SyncProvider::ReadAll(std::vector<entity::SyncInfo>* changes) {
  // Ids start at 1, so the condition holds for every row; it is there because Read binds one
  // value.
  return Read("WHERE LocalId>?", 0, changes);
}

bool SyncProvider::ReadByMail(int64_t mail_id, std::vector<entity::SyncInfo>* changes) {
  return Read("WHERE MailId=?", mail_id, changes);
}

// False: the mail does not lie there any more.
bool SyncProvider::ReadStoredId(const entity::SyncInfo& change, std::string* remote_id) {
  entity::MailMetaPtr mail;
  if (!storage_->mailmeta_provider()->GetMailMeta(change.MailId, &mail, RowScope::kAll) ||
      mail->Mailbox != change.Mailbox) {
    return false;
  }
  *remote_id = mail->RemoteId;
  return true;
}

// Insert also notes the row for the cache. After InsertUntold alone the cache learns nothing of
// it.
bool SyncProvider::Insert(entity::SyncInfo* change) {
  const bool inserted = InsertUntold(change);
  if (inserted) Touch(change->LocalId);
  return inserted;
}

bool SyncProvider::InsertUntold(entity::SyncInfo* change) {
  // Works on a copy, so that a failure leaves the caller's change as it was, without an id that no
  // row has.
  entity::SyncInfo row = *change;
  TakePresentMailboxes(&row);
  if (!MakeId(&row.LocalId)) return false;
  // A lost id is found again by a listing, so the change waits for it like any other. A draft is
  // uploaded whatever its id is.
  if (row.RemoteId == entity::kIdLost && row.Type != entity::kSaveDraft) row.RemoteId = entity::kIdOnItsWay;
  // The id may have arrived since the caller looked. SetRemoteId updates only rows that exist at
  // that time, so a row inserted later would wait for an id that has already been given out.
  if (std::string stored_id;
      row.RemoteId == entity::kIdOnItsWay && ReadStoredId(row, &stored_id) && IsValidRemoteId(stored_id)) {
    row.RemoteId = stored_id;
  }
  const StatementUse statement = insert_.Use([this] { return table_->PrepareInsertRecord(); });
  if (!statement || !table_->BindRecord(statement.get(), row) || !statement->Run()) return false;
  *change = std::move(row);
  return true;
}

bool SyncProvider::AddSyncInfo(entity::SyncInfo* change) {
  const entity::SyncType opposite = OppositeOf(change->Type);
  if (opposite == 0) return Insert(change);
  // The savepoint keeps the queue from holding both a star and an unstar of one mail, or neither
  // after a failure. The opposite rows are touched before they are deleted, while they can still
  // be found.
  return connection_->RunInSavepoint([&] {
    return Insert(change) && TouchByMail(change->MailId, opposite) &&
           RunWith(table_->PrepareDelete("WHERE MailId=? AND Type=?").get(), change->MailId, opposite);
  });
}

bool SyncProvider::RemoveSyncInfos(const std::vector<int64_t>& local_ids) {
  const auto remove = [&](const StatementPtr& statement) {
    return ForEachInSavepoint(connection_, statement.get(), local_ids,
                              [&](int64_t id) { return RunWith(statement.get(), id); });
  };
  return connection_->RunInSavepoint([&] {
    // Ids without a row are touched as well: Publish then reports them as gone, and the cache can
    // strike them from its ended_ list.
    for (const int64_t id : local_ids) Touch(id);
    // The note of a begun move goes with its row. Ids may be given out again, and a stale note
    // would make a new move look like a repeated one.
    return remove(table_->PrepareDeleteByKey()) && remove(begun_moves_->PrepareDelete("WHERE SyncId=?"));
  });
}

// Remembers the UID values from before the first attempt at a move. The first call stores what the
// caller passes, say 7 and 120. If the move is tried again when the caller has 7 and 125, it gets
// 7 and 120 back and begun_before is true, so it can tell what may have arrived since the first
// attempt.
bool SyncProvider::BeginMove(const entity::SyncInfo& move, uint32_t* uid_validity, uint32_t* uid_next,
                             bool* begun_before) {
  *begun_before = false;
  const StatementPtr known = begun_moves_->PrepareSelect({"UidValid", "UidNext"}, "WHERE SyncId=? AND MailId=?");
  // The mail has to match as well as the row's id, so a note left by another change of the same
  // number is not taken for this one; kReplace then overwrites it.
  const bool read = known && BindValues(known.get(), 0, move.LocalId, move.MailId) &&
                    ReadRows(known.get(), [&](const Statement& row) {
                      ReadColumns(row, 0, uid_validity, uid_next);
                      *begun_before = true;
                    });
  if (!read || *begun_before) return read;
  return RunWith(begun_moves_->PrepareInsert({"SyncId", "MailId", "UidValid", "UidNext"}, InsertMode::kReplace).get(),
                 move.LocalId, move.MailId, *uid_validity, *uid_next);
}

// Called only for accounts that have a rorav_uid_provider, and before the mail itself is changed.
// A move to a mailbox that is unknown or not on the server needs nothing here, nor does one that
// stays where it is.
bool SyncProvider::PrepareWebmail(const entity::Mailboxes& mailboxes, const entity::SyncInfo& change) {
  if (change.Type == entity::kMoveMail && change.Mailbox != change.MailboxDest) {
    const entity::Mailbox* target = FindMailbox(mailboxes, change.MailboxDest);
    return !target || target->SyncState != entity::kOnServer ||
           storage_->mailmeta_provider()->ResetImportedState({change.MailId}, entity::kNotReconciled);
  }
  if (change.Type == entity::kDeleteMail) {
    std::vector<std::string> remote_ids;
    return storage_->mailmeta_provider()->CollectRemoteIds({change.MailId}, &remote_ids) &&
           storage_->rorav_uid_provider()->Remove(remote_ids);
  }
  return true;
}

// A webmail server that has an imported mail elsewhere is to follow.
bool SyncProvider::NoteSorting(int64_t mail_id) {
  entity::MailMetaPtr mail;
  // A mail that can't be read counts as known, so this note never stops the move on that account.
  const bool is_known = !storage_->rorav_uid_provider() ||
                        !storage_->mailmeta_provider()->GetMailMeta(mail_id, &mail) || mail->BelongsToServer();
  return is_known || storage_->property_provider()->SetSorted(mail_id);
}

bool SyncProvider::ApplyToMail(const entity::Mailboxes& mailboxes, const entity::SyncInfo& change) {
  MailMetaProvider* mails = storage_->mailmeta_provider();
  // Comes before any change to the mail, and its failure stops the change.
  if (!long_changes_->Settle(change.MailId, change.Type)) return false;
  switch (change.Type) {
    case entity::kStarMail:
    case entity::kUnstarMail:
      return mails->SetStarred({change.MailId}, change.Type == entity::kStarMail);
    case entity::kReadMail:
    case entity::kUnreadMail:
      return mails->SetUnread({change.MailId}, change.Type == entity::kUnreadMail);
    case entity::kDeleteMail:
      return mails->RecycleMail(change.MailId);
    case entity::kMoveMail: {
      const entity::Mailbox* target = FindMailbox(mailboxes, change.MailboxDest);
      // A target that is missing from the list is still used, with nothing but its id.
      return NoteSorting(change.MailId) &&
             mails->MoveMails({change.MailId}, target ? *target : entity::Mailbox{.Id = change.MailboxDest});
    }
    case entity::kMarkReplied:
      return mails->SetReplied(change.MailId, true);
    default:
      // The remaining types, such as an upload, concern the server only and change nothing in the
      // mail's row.
      return true;
  }
}

// What has no id there is not on the server.
bool SyncProvider::IsListedWhole(const entity::Mailboxes& mailboxes, const std::string& id) {
  // A mailbox that is not on the server counts as listed, for nothing in it can have an id. One
  // that is unknown, or whose listing is not complete, gives false: there a missing id may just
  // not have been seen yet.
  const entity::Mailbox* const mailbox = FindMailbox(mailboxes, id);
  AgreedStatus agreed;
  return mailbox && (mailbox->SyncState == entity::kNotOnServer ||
                     (storage_->mailbox_provider()->GetAgreedStatus(id, &agreed) && agreed.complete));
}

// A missing id alone is not enough: the mailbox must be listed whole, and no move, deletion or
// upload may be queued, since the server may still know the mail by that. A failed read also gives
// false, and the change then takes the ordinary way.
bool SyncProvider::IsOnlyHere(const entity::Mailboxes& mailboxes, int64_t mail_id) {
  if (!entity::TraitsOf(storage_->account().kind).takes_messages) return false;
  entity::MailMetaPtr mail;
  std::vector<entity::SyncInfo> queued;
  if (!storage_->mailmeta_provider()->GetMailMeta(mail_id, &mail) || !MayBeUploaded(*mail) ||
      !IsListedWhole(mailboxes, mail->Mailbox) || !ReadByMail(mail_id, &queued)) {
    return false;
  }
  return std::ranges::none_of(
      queued, [](const entity::SyncInfo& change) { return IsLeaving(change) || change.Type == entity::kSaveDraft; });
}

// Who puts it into a folder of the server wants to see it there from everywhere. What he throws away stays here.
bool SyncProvider::MoveMailOnlyHere(const entity::Mailboxes& mailboxes, const entity::SyncInfo& move) {
  entity::MailMetaPtr stored;
  // The mail is moved first and read afterwards, so `stored` already lies in the target, and
  // IsThereAlready looks for copies there and not in the old mailbox.
  if (!ApplyToMail(mailboxes, move) || !storage_->mailmeta_provider()->GetMailMeta(move.MailId, &stored)) return false;
  const entity::Mailbox* const target = FindMailbox(mailboxes, move.MailboxDest);
  // Only a known target of a definite type, which is on the server or was made here to be put
  // there, leads to an upload. Deleted items and spam do not.
  const bool is_wanted = target && target->Type > entity::kUnclassified && target->Type != entity::kDeletedItems &&
                         target->Type != entity::kSpam &&
                         (target->SyncState == entity::kOnServer || target->SyncState == entity::kMadeHere);
  if (!is_wanted || IsThereAlready(storage_->mailmeta_provider(), *stored)) {
    return storage_->mailmeta_provider()->SetRemoteId(move.MailId, entity::kIdLost);  // no id is on its way
  }
  entity::MailMeta mail = *stored;
  mail.RemoteId = entity::kToBeUploaded;
  // By this an upload that was broken off is found there.
  if (mail.MessageId.empty()) mail.MessageId = shared::GenerateMessageId(mail.Froms.mail);
  MailChanges changes;
  // The mail is saved with its new state and Message-ID before the upload is queued from the same
  // copy. A failure of either fails the caller's transaction, and the local move is undone with
  // it.
  if (!storage_->mailmeta_provider()->UpdateMailMeta(mail) || !QueueUpload(storage_, mail, *target, &changes)) {
    return false;
  }
  // Where it goes back to when the server refuses it.
  return std::ranges::all_of(changes.queued, [&](entity::SyncInfo& upload) {
    upload.MailboxDest = move.Mailbox;
    return UpdatePlace(upload);
  });
}

// Settles mails for which a whole listing has brought no id. Their waiting changes are removed,
// and a mail that was moved away meanwhile is treated as a local one and may be uploaded to its
// target.
bool SyncProvider::UploadStrandedMails(const std::string& mailbox, const std::vector<int64_t>& mail_ids) {
  entity::Mailboxes mailboxes;
  if (!storage_->mailbox_provider()->ReadMailboxes(&mailboxes) || !IsListedWhole(mailboxes, mailbox)) return false;
  const auto settle = [&](int64_t mail_id) {
    entity::MailMetaPtr mail;
    std::vector<entity::SyncInfo> queued;
    if (!ReadByMail(mail_id, &queued)) return false;
    // Such a mail is passed over with true. False is kept for failures, because it rolls back the
    // work on all the mails.
    if (!storage_->mailmeta_provider()->GetMailMeta(mail_id, &mail, RowScope::kAll) || !MayBeUploaded(*mail))
      return true;
    // An upload or an earlier move brings the id.
    if (std::ranges::count(queued, entity::kSaveDraft, &entity::SyncInfo::Type) > 0) return true;
    std::vector<int64_t> vain;
    const entity::SyncInfo* move = nullptr;
    for (const entity::SyncInfo& change : queued) {
      // A move into this mailbox that comes before any waiting change will bring an id, so that
      // change does not wait in vain. Once something is in `vain`, a later arrival can't help it.
      if (vain.empty() && change.Type == entity::kMoveMail && change.MailboxDest == mailbox) return true;
      if (change.Mailbox != mailbox || change.RemoteId != entity::kIdOnItsWay) continue;
      vain.push_back(change.LocalId);
      if (change.Type != entity::kMoveMail) continue;
      move = &change;
      break;  // what follows was done elsewhere
    }
    // Suppose a star and a move to Work wait in Inbox, and a read follows in Work. The star and
    // the move are removed, the read stays, and the mail goes the way of a local one to Work. If
    // it was deleted or has moved on since, only the rows go; without a move the mail simply
    // stays.
    return RemoveSyncInfos(vain) &&
           (!move || mail->Deleted || mail->Mailbox != move->MailboxDest || MoveMailOnlyHere(mailboxes, *move));
  };
  return storage_->ExecuteInTransaction([&] { return std::ranges::all_of(mail_ids, settle); });
}

// Callers may still hold an id from before a renaming. Without this step the queue would name a
// mailbox that is gone.
void SyncProvider::TakePresentMailboxes(entity::SyncInfo* change) const {
  change->Mailbox = GetPresentMailbox(change->Mailbox);
  change->MailboxDest = GetPresentMailbox(change->MailboxDest);
}

// What the caller knows of the mail may be older than its last move, or its id may be void by now.
void SyncProvider::UpdateToRow(entity::SyncInfo* change) {
  entity::MailMetaPtr mail;
  if (!storage_->mailmeta_provider()->GetMailMeta(change->MailId, &mail, RowScope::kAll)) return;
  const bool has_moved = mail->Mailbox != change->Mailbox;
  // The row already shows the result, so it can't tell where the change starts from. For a move
  // from Inbox to Work of a mail that lies in Work, Inbox has to remain the source.
  if (has_moved && (mail->Deleted || mail->Mailbox == change->MailboxDest)) {
    // No id will come for it to wait for.
    if (mail->Deleted && change->RemoteId == entity::kIdOnItsWay) change->RemoteId.clear();
    // What took it away knows whether the id still counts.
    std::vector<entity::SyncInfo> queued;
    ReadByMail(change->MailId, &queued);
    const auto leaving = std::ranges::find_if(queued, [&](const entity::SyncInfo& each) {
      return entity::IsLeaving(each) && each.Mailbox == change->Mailbox;
    });
    const bool is_queued = std::ranges::any_of(queued, [&](const entity::SyncInfo& each) {
      return each.Type == change->Type && each.Type == entity::kMoveMail && each.Mailbox == change->Mailbox &&
             each.MailboxDest == change->MailboxDest;
    });
    if (is_queued) {
      change->RemoteId.clear();  // asked for again by who did not know of the first: nothing is left to do
    } else if (leaving != queued.end() && IsValidRemoteId(change->RemoteId)) {
      // The queued change has the newer knowledge of the id. If it has no valid one, this change
      // gets none either and is applied without being queued.
      change->RemoteId = IsValidRemoteId(leaving->RemoteId) ? leaving->RemoteId : "";
    }
    return;
  }
  // In the ordinary case the row wins: a star asked for in Inbox with id 812, when the mail has
  // moved to Work and waits for its id, becomes a star in Work that waits too.
  change->Mailbox = mail->Mailbox;
  change->RemoteId = mail->RemoteId;
}

// Within a transaction, which fails with it.
bool SyncProvider::ApplyAndInsert(const entity::Mailboxes& mailboxes, entity::SyncInfo* change) {
  TakePresentMailboxes(change);
  UpdateToRow(change);
  const bool has_id = IsValidRemoteId(change->RemoteId);
  if (!has_id && change->Type != entity::kSaveDraft && IsOnlyHere(mailboxes, change->MailId)) {
    change->RemoteId.clear();  // there is nothing to change there
    return change->Type == entity::kMoveMail ? MoveMailOnlyHere(mailboxes, *change) : ApplyToMail(mailboxes, *change);
  }
  return (!storage_->rorav_uid_provider() || PrepareWebmail(mailboxes, *change)) && ApplyToMail(mailboxes, *change) &&
         (!IsReplayable(*change) || AddSyncInfo(change));
}

bool SyncProvider::ApplyAndQueue(const entity::Mailboxes& mailboxes, entity::SyncInfo* change) {
  // Works on a copy, so after a rollback the caller does not hold a LocalId whose row never came
  // to be.
  entity::SyncInfo queued = *change;
  const bool applied = storage_->ExecuteInTransaction([&] { return ApplyAndInsert(mailboxes, &queued); });
  if (applied) *change = std::move(queued);
  return applied;
}

bool SyncProvider::ApplyAndQueueAll(std::vector<entity::SyncInfo>* changes) {
  entity::Mailboxes mailboxes;
  storage_->mailbox_provider()->ReadMailboxes(&mailboxes);
  std::vector<entity::SyncInfo> queued = *changes;
  const bool applied = storage_->ExecuteInTransaction([&] {
    // The changes are taken in order, each seeing what the one before has done to the mail. The
    // first failure ends the loop and undoes them all, and `changes` keeps its old contents.
    return std::ranges::all_of(queued, [&](entity::SyncInfo& change) { return ApplyAndInsert(mailboxes, &change); });
  });
  if (applied) *changes = std::move(queued);
  return applied;
}

// For changes that need no replay: they get no queue row of their own. A move of a mail that is
// only here may still queue an upload. Each change is copied, as the mailbox names may have to be
// replaced.
bool SyncProvider::ApplyAll(const std::vector<entity::SyncInfo>& changes) {
  entity::Mailboxes mailboxes;
  storage_->mailbox_provider()->ReadMailboxes(&mailboxes);
  return storage_->ExecuteInTransaction([&] {
    return std::ranges::all_of(changes, [&](entity::SyncInfo change) {
      TakePresentMailboxes(&change);
      const bool is_only_here = change.Type == entity::kMoveMail && IsOnlyHere(mailboxes, change.MailId);
      return is_only_here ? MoveMailOnlyHere(mailboxes, change) : ApplyToMail(mailboxes, change);
    });
  });
}

std::string SyncProvider::GetPresentMailbox(const std::string& id) const {
  // The lookup asks whether a mailbox exists, so that an id in use can be told from one that was
  // renamed away.
  return renames_.GetPresentId(
      id, [this](const std::string& each) { return storage_->mailbox_provider()->HasMailbox(each); });
}

bool SyncProvider::RenameMailbox(const std::string& old_id, const std::string& new_id) {
  return connection_->RunInSavepoint([&] {
    // The renaming is remembered only after the commit, or a rollback would send later changes to
    // a mailbox that does not exist. The ids are captured by value because this runs after the
    // method has returned.
    ScopedSavepoint::RunAfterOutermost(connection_, [=, this](bool committed) {
      if (committed) renames_.Add(old_id, new_id);
    });
    // The rows have to be found before the updates, after which none of them names the old id. One
    // parameter serves both columns, so a move is found by its source as well as by its target.
    return TouchWhere("WHERE ?1 IN (Mailbox,MailboxDest)", old_id) &&
           RunWith(table_->PrepareUpdate({"Mailbox"}, "WHERE Mailbox=?").get(), new_id, old_id) &&
           RunWith(table_->PrepareUpdate({"MailboxDest"}, "WHERE MailboxDest=?").get(), new_id, old_id) &&
           long_changes_->RenameMailbox(old_id, new_id);
  });
}

// Writes only where the change takes place and under which id; the row is found by LocalId, which
// must have been assigned.
bool SyncProvider::UpdatePlace(const entity::SyncInfo& change) {
  const bool updated = RunWith(table_->PrepareUpdateByKey({"Mailbox", "MailboxDest", "RemoteId"}).get(), change.Mailbox,
                               change.MailboxDest, change.RemoteId, change.LocalId);
  if (updated) Touch(change.LocalId);
  return updated;
}

// Hands a newly known id to the changes that were made while the mail lay in that mailbox. With a
// star in Inbox, a move to Work, a move back and a read in Inbox, the star and the first move get
// the id, and the read goes on waiting. There is no savepoint here, so a failure halfway is undone
// only by the caller's.
bool SyncProvider::SetRemoteId(const ServerPlace& place) {
  std::vector<entity::SyncInfo> changes;
  if (!ReadByMail(place.mail_id, &changes)) return false;
  for (entity::SyncInfo& change : changes) {
    if (change.Mailbox != place.mailbox) continue;
    change.RemoteId = place.remote_id;
    if (!UpdatePlace(change)) return false;
    if (IsLeaving(change)) break;  // when it comes back, it will have another id
  }
  return true;
}

bool SyncProvider::ForgetRemoteIds(const std::string& mailbox) {
  return connection_->RunInSavepoint([&] {
    rebuilt_mailboxes_.push_back(mailbox);
    // Asked for even if no row is found below: the cache may hold unstored changes with ids of
    // this mailbox, and learns only from Publish that they are void.
    ScheduleToPublish();
    // Only real ids are replaced. Markers stay, because an upload or a lost id must not turn into
    // one that waits.
    return TouchWhere("WHERE Mailbox=?", mailbox) &&
           RunWith(table_->PrepareUpdate({"RemoteId"}, "WHERE Mailbox=? AND " + std::string(kHasServerId)).get(),
                   entity::kIdOnItsWay, mailbox);
  });
}

}  // namespace storage
