/*
 * Writes the MailMeta rows of one account: new mails, changed columns, moves, recycling and
 * deletion. Changes by id mostly go through SetColumn or RunForEach, which run one prepared
 * statement per id inside a savepoint, while changes to a whole mailbox are a single UPDATE whose
 * WHERE picks the rows. Values are bound by position, those of SET first and those of WHERE after
 * them, so the SQL and the argument lists must change together. Recycling only rewrites columns of
 * a row; DeleteMails removes it.
 */
#include <limits>

#include "entity/account_traits.h"
#include "platform/base/log.h"
#include "platform/base/time.h"
#include "storage/base/for_each.h"
#include "storage/mail/conversations.h"
#include "storage/mail/local_mailboxes.h"
#include "storage/mail/mail_meta_provider.h"
#include "storage/mail/mail_tables.h"
#include "storage/mail/server_ids.h"
#include "storage/mail/sync_provider.h"

namespace storage {
namespace {

// Ordinary mail has NULL in Imported.
std::optional<int> ToColumn(int imported) {
  // SetImported with 0 therefore clears the column. NULL fails tests like Imported=3 and Imported
  // IN (2,3), so those conditions pass over ordinary mail.
  return imported == 0 ? std::nullopt : std::optional(imported);
}

// Of a row: the server has the mail elsewhere, and a queued move is to bring it to the row's mailbox.
std::string IsOnItsWay() {
  // The subquery refers to the row being updated by the name MailMeta, so it fits only into
  // statements on that table without an alias.
  return "EXISTS(SELECT 1 FROM Sync WHERE MailId=MailMeta.LocalId AND MailboxDest=MailMeta.Mailbox AND Sync.Type=" +
         std::to_string(entity::kMoveMail) + ")";
}

}  // namespace

// The id is bound after `values`, so LocalId must be the last parameter of the statement. How many
// rows changed is not checked here, unlike in UpdateMailMeta.
template <class... T>
bool MailMetaProvider::RunForEach(const std::vector<int64_t>& mail_ids, StatementPtr statement,
                                  const T&... values) const {
  return ForEachInSavepoint(connection_, statement.get(), mail_ids,
                            [&](int64_t id) { return RunWith(statement.get(), values..., id); });
}

// SetStarred({7, 9}, true) prepares one UPDATE and runs it with (true, 7) and then (true, 9). The
// column name becomes part of the SQL and is not bound, so it has to be a name from the code.
template <class T>
bool MailMetaProvider::SetColumn(std::string_view column, const std::vector<int64_t>& mail_ids, const T& value) const {
  return RunForEach(mail_ids, table_->PrepareUpdateByKey({column}), value);
}

bool MailMetaProvider::InsertMail(entity::MailMeta* meta) {
  const StatementUse statement = insert_.Use([this] { return table_->PrepareInsertRecord(); });
  // Milliseconds. A time that the caller has set already is kept.
  if (meta->LocalReceivedDate == 0) meta->LocalReceivedDate = platform::NowSeconds() * 1000;
  if (!statement || !table_->BindRecord(statement.get(), *meta) || !statement->Run()) return false;
  // Read right after the insert, since the next insert on this connection changes it.
  meta->LocalId = connection_->last_insert_id();
  meta->account_id = account_.id;
  meta->account_kind = account_.kind;
  return true;
}

// Each mail joins its conversation before its row is written, so that what Join sets in the record
// is stored with it. The first failure ends the loop and undoes the whole batch.
bool MailMetaProvider::InsertMailMetas(const std::vector<std::shared_ptr<entity::MailMeta>>& metas) {
  std::vector<entity::MailMeta*> inserted;
  Conversations conversations(table_.get());
  const bool stored = connection_->RunInSavepoint([&] {
    return std::ranges::all_of(metas, [&](const std::shared_ptr<entity::MailMeta>& meta) {
      if (!conversations.Join(meta.get())) return false;
      if (meta->LocalId != 0) return UpdateMailMeta(*meta);
      inserted.push_back(meta.get());
      return InsertMail(meta.get());
    });
  });
  if (!stored) {
    // The rows are gone, so their ids must go too, or a second try would take these mails for
    // stored ones and update nothing. With LocalIds 0, 12, 0 and a failure at the third, the first
    // goes back to 0 and 12 stays. LocalReceivedDate keeps the value it got.
    for (entity::MailMeta* meta : inserted) meta->LocalId = 0;
  }
  return stored;
}

bool MailMetaProvider::UpdateMailMeta(const entity::MailMeta& meta) {
  // Behind the key and before the last column, the time of arrival.
  const size_t count = table_->columns().size() - 2;
  // With 30 columns count is 28: columns 1 to 28 are bound at positions 0 to 27, and the id
  // follows at 28. This relies on the key being the first column and the time of arrival the last.
  const StatementUse statement = update_.Use([&] {
    const auto first = table_->columns().begin() + 1;
    return table_->PrepareUpdateByKey(Columns(first, first + static_cast<ptrdiff_t>(count)));
  });
  if (!statement || !table_->BindRecord(statement.get(), meta, 1, count) ||
      !statement->BindInt64(static_cast<int>(count), meta.LocalId) || !statement->Run()) {
    return false;
  }
  // SQLite counts a matched row even when its values stay the same, so 0 means that no row has
  // this id.
  if (connection_->changed_rows() > 0) return true;
  LOG(ERROR) << "UpdateMailMeta: no mail " << meta.LocalId;
  return false;
}

bool MailMetaProvider::UpdateMailStatus(const entity::MailMetas& metas) {
  // Where a move gives a mail a new id on the server, MoveMails is the way.
  const std::string_view mailbox = entity::TraitsOf(account_.kind).keeps_ids ? "Mailbox" : "";
  // The table may lack this column; then it is left out of both the statement and the values.
  const std::string_view tag = table_->Has("ViduduzeTag") ? "ViduduzeTag" : "";
  const StatementPtr statement = table_->PrepareUpdateByKey(
      {"Unread", "Starred", "Replied", "Forwarded", "DispositionNotifycationSent", mailbox, tag});
  return ForEachInSavepoint(connection_, statement.get(), metas, [&](const entity::MailMetaPtr& meta) {
    // The five fixed values take positions 0 to 4. With both optional columns the mailbox is at 5,
    // the tag at 6 and the id at 7; with neither, the id is at 5. The order of the conditions
    // below must stay that of the column list.
    int next = 5;
    return BindValues(statement.get(), 0, meta->Unread, meta->Starred, meta->Replied, meta->Forwarded,
                      meta->DispositionNotifycationSent) &&
           (mailbox.empty() || statement->BindText(next++, meta->Mailbox)) &&
           (tag.empty() || statement->BindText(next++, meta->ViduduzeTag)) &&
           statement->BindInt64(next, meta->LocalId) && statement->Run();
  });
}

bool MailMetaProvider::SetStarred(const std::vector<int64_t>& mail_ids, bool on) {
  return SetColumn("Starred", mail_ids, on);
}
bool MailMetaProvider::SetUnread(const std::vector<int64_t>& mail_ids, bool on) {
  return SetColumn("Unread", mail_ids, on);
}
bool MailMetaProvider::SetReplied(int64_t mail_id, bool on) {
  return SetColumn("Replied", {mail_id}, on);
}
bool MailMetaProvider::SetForwarded(int64_t mail_id, bool on) {
  return SetColumn("Forwarded", {mail_id}, on);
}
bool MailMetaProvider::SetDeleted(int64_t mail_id, bool on) {
  return SetColumn("Deleted", {mail_id}, on);
}
bool MailMetaProvider::SetRemoteId(int64_t mail_id, const std::string& remote_id) {
  return SetColumn("RemoteId", {mail_id}, remote_id);
}
bool MailMetaProvider::UpdateSummary(int64_t mail_id, const std::string& summary) {
  return SetColumn("Summary", {mail_id}, summary);
}
// Sets Summary to NULL where the text is missing, so that the mail no longer counts as fetched.
// Mails that fail kHasServerId keep their summary.
bool MailMetaProvider::ForgetLostTexts() {
  const std::string has_none = "NOT EXISTS(SELECT 1 FROM MailContent WHERE MailId=MailMeta.LocalId)";
  return RunWith(table_->PrepareUpdate({"Summary"}, "WHERE " + std::string(kHasServerId) + " AND " + has_none).get(),
                 nullptr);
}
bool MailMetaProvider::UpdateHasAttachments(int64_t mail_id, bool on) {
  return SetColumn("HasAttachments", {mail_id}, on);
}
bool MailMetaProvider::SetHugeAttachmentChecked(int64_t mail_id, bool checked) {
  return SetColumn("HugeAttachmentChecked", {mail_id}, checked);
}
bool MailMetaProvider::SetPreferredCharset(int64_t mail_id, const std::string& charset) {
  return SetColumn("PreferredCharset", {mail_id}, charset);
}
bool MailMetaProvider::SetReadReceiptStatus(int64_t mail_id, int state) {
  return SetColumn("DispositionNotifycationSent", {mail_id}, state);
}

bool MailMetaProvider::SetImported(const std::vector<int64_t>& mail_ids, int value) {
  return SetColumn("Imported", mail_ids, ToColumn(value));
}

bool MailMetaProvider::SetImportedInMailbox(const std::string& mailbox, int value) {
  return RunWith(table_->PrepareUpdate({"Imported"}, "WHERE Deleted=0 AND Mailbox=?").get(), ToColumn(value), mailbox);
}

bool MailMetaProvider::RetainMailsOnlyHere(const std::string& mailbox) {
  // The outer parentheses keep the tests of Deleted and Mailbox in force for each alternative. A
  // '-1' with a queued move to this mailbox is left out, because the server does have that mail,
  // only in another place.
  const std::string only_here =
      "(Imported=2 OR RemoteId IN ('-2','-4') OR (RemoteId='-1' AND NOT " + IsOnItsWay() + "))";
  return RunWith(table_->PrepareUpdate({"Imported"}, "WHERE Deleted=0 AND Mailbox=? AND " + only_here).get(),
                 ToColumn(entity::kNothingToUpload), mailbox);
}

// The state is tested in the same statement that changes it, so a mail whose Imported is 1 or 2
// keeps it even when its id is in the list.
bool MailMetaProvider::ResetImportedState(const std::vector<int64_t>& mail_ids, int value) {
  return RunForEach(mail_ids, table_->PrepareUpdate({"Imported"}, "WHERE Imported=3 AND LocalId=?"), ToColumn(value));
}

bool MailMetaProvider::SetOnServer(const std::vector<int64_t>& mail_ids) {
  return RunForEach(mail_ids, table_->PrepareUpdate({"Imported"}, "WHERE Imported IN (2,3) AND LocalId=?"),
                    ToColumn(entity::kQueuedForUpload));
}

bool MailMetaProvider::SetAsBackup(const std::vector<int64_t>& mail_ids) {
  return RunForEach(mail_ids, table_->PrepareUpdateByKey({"RemoteId", "Imported"}), entity::kOnlyHere,
                    entity::kNothingToUpload);
}

bool MailMetaProvider::MoveMails(const std::vector<int64_t>& mail_ids, const entity::Mailbox& target) {
  // A move to any other mailbox sets the date back to 0.
  const int64_t delete_date = target.Type == entity::kDeletedItems ? platform::NowMs() : 0;
  // The old id means nothing in the new mailbox. What the server never had keeps its mark.
  const std::string new_id = entity::TraitsOf(account_.kind).moves_change_ids
                                 ? ",RemoteId=CASE WHEN RemoteId IN ('','-2','-4') THEN RemoteId ELSE '-1' END"
                                 : "";
  // ?2 serves twice with one bound value. Mails already in the target are skipped; otherwise they
  // would lose a valid id and get a new DeleteDate. On servers that change ids, '57' becomes '-1'
  // while '-2' stays.
  return RunForEach(mail_ids,
                    table_->PrepareStatement("UPDATE " + table_->name() + " SET DeleteDate=?1,Mailbox=?2" + new_id +
                                             " WHERE LocalId=?3 AND Mailbox<>?2"),
                    delete_date, target.Id);
}

bool MailMetaProvider::ForgetRemoteIds(const std::string& mailbox) {
  return RunWith(table_->PrepareUpdate({"RemoteId"}, "WHERE Mailbox=? AND " + std::string(kHasServerId)).get(),
                 entity::kIdLost, mailbox);
}

// The new mailbox is bound first, as SET comes before WHERE. Deleted rows move along, since
// Deleted is not tested.
bool MailMetaProvider::MoveMailboxMails(const std::string& from, const std::string& to) {
  return RunWith(table_->PrepareUpdate({"Mailbox"}, "WHERE Mailbox=?").get(), to, from);
}

bool MailMetaProvider::RecycleMail(int64_t mail_id) {
  return RunWith(PrepareRecycle("WHERE LocalId=?").get(), GetLocalRecycleMailboxId(account_), true, mail_id);
}

bool MailMetaProvider::RecycleMailboxMails(const std::string& mailbox, int64_t highest_id) {
  // Without a bound the largest id stands in, so one statement serves both cases. With 500, mail
  // 500 is recycled and 501 stays.
  const int64_t most = highest_id > 0 ? highest_id : std::numeric_limits<int64_t>::max();
  return RunWith(PrepareRecycle("WHERE Mailbox=? AND LocalId<=?").get(), GetLocalRecycleMailboxId(account_), true,
                 mailbox, most);
}

bool MailMetaProvider::RecycleNonImportedMails(const std::string& mailbox) {
  // IFNULL is needed because NULL NOT IN (2,3) is NULL, which would spare all ordinary mail. Mail
  // whose move to this mailbox is still queued is spared on purpose: the server does not list it
  // here yet.
  const std::string gone = "WHERE Deleted=0 AND Mailbox=? AND IFNULL(Imported,0) NOT IN (2,3) AND NOT " + IsOnItsWay();
  return RunWith(PrepareRecycle(gone).get(), GetLocalRecycleMailboxId(account_), true, mailbox);
}

// Callers bind the recycle mailbox, then true for Deleted, then the parameters of `where`.
StatementPtr MailMetaProvider::PrepareRecycle(std::string_view where) const {
  return table_->PrepareUpdate({"Mailbox", "Deleted"}, where);
}

bool MailMetaProvider::DeleteMails(const std::vector<int64_t>& mail_ids) {
  return RunForEach(mail_ids, table_->PrepareDeleteByKey());
}

}  // namespace storage
