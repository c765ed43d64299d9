// Ids and numbers of mails: what decides over many mails without reading them whole.
#include <charconv>

#include "entity/account_traits.h"
#include "platform/base/log.h"
#include "platform/base/time.h"
#include "storage/base/for_each.h"
#include "storage/mail/mail_meta_provider.h"
#include "storage/mail/mail_tables.h"
#include "storage/mail/server_ids.h"

namespace storage {
namespace {

// ReadSizeMetas reads these columns by position, so their order must stay the one of its fields.
Columns SizeColumns() {
  return {"LocalId", "RemoteId", "Mailbox", "Size"};
}

// Values of the first column, or nothing when a step fails.
template <class T>
bool ReadValues(Statement* statement, std::vector<T>* values) {
  values->clear();
  // The new element is made first and the column is read straight into it, so a failing step
  // leaves rows behind that the next lines drop.
  if (ReadRows(statement, [&](const Statement& row) { ReadColumn(row, 0, &values->emplace_back()); })) return true;
  values->clear();
  return false;
}

// Ordinary mail has NULL there.
std::string WhereImported(int value) {
  // IFNULL turns NULL into 0, so the value 0 finds rows with 0 as well as rows with NULL. Both
  // texts have one parameter for the value, and end so that a caller can append another AND.
  return value == 0 ? "WHERE IFNULL(Imported,0)=? AND Deleted=0" : "WHERE Imported=? AND Deleted=0";
}

}  // namespace

bool MailMetaProvider::GetMailIdsOfMailbox(const std::string& mailbox, std::vector<int64_t>* mail_ids) {
  // In this order the rows lie nearly side by side.
  const StatementPtr statement =
      table_->PrepareSelect({"LocalId"}, "WHERE Mailbox=? AND Deleted=0 ORDER BY ReceivedDate");
  // Cleared before the statement is checked, so that the caller finds an empty list after a failed
  // preparation too.
  mail_ids->clear();
  return statement && statement->BindText(0, mailbox) && ReadValues(statement.get(), mail_ids);
}

// Rows marked Deleted count here, so the id may be one that GetMailIdsOfMailbox does not return.
// An empty mailbox name gives 0 without a query.
int64_t MailMetaProvider::GetMaxLocalId(const std::string& mailbox) {
  int64_t id = 0;
  if (mailbox.empty()) return 0;
  // "+" makes the mailbox's index serve; else the table is walked from its end until a row is of this mailbox.
  const StatementPtr statement = table_->PrepareSelect({"MAX(+LocalId)"}, "WHERE Mailbox=?");
  if (statement && statement->BindText(0, mailbox)) ReadFirstValue(statement.get(), &id);
  return id;
}

// Unlike GetMaxLocalId this looks at the whole account and passes over rows marked Deleted. The
// result stays 0 when no value is read.
int64_t MailMetaProvider::GetLastMailId() {
  int64_t id = 0;
  // The statement is a temporary that lives until the end of this full expression, so the raw
  // pointer is valid for the whole read.
  ReadFirstValue(table_->PrepareSelect({"LocalId"}, "WHERE Deleted=0 ORDER BY LocalId DESC LIMIT 1").get(), &id);
  return id;
}

// Walks a mailbox in slices: the last id of one slice is the "after" of the next, and is itself
// left out. With ids 3, 5, 8 and 9 and a limit of 2, "after" 3 gives 5 and 8, and "after" 8 gives
// 9.
bool MailMetaProvider::GetMailIdsWithoutSummary(const std::string& mailbox, int64_t after, int limit,
                                                std::vector<int64_t>* mail_ids) {
  // INDEXED BY makes SQLite refuse the statement when that index cannot serve it, instead of
  // falling back to a slow walk. A change to this condition has to fit the index.
  const StatementPtr statement = table_->PrepareSelect(
      {"LocalId"}, "INDEXED BY " + table_->NoSummaryIndexName() +
                       " WHERE Mailbox=? AND LocalId>? AND Deleted=0 AND Summary IS NULL ORDER BY LocalId LIMIT ?");
  mail_ids->clear();
  return statement && BindValues(statement.get(), 0, mailbox, after, limit) && ReadValues(statement.get(), mail_ids);
}

// The flags come in ascending order of the ids, not in the order of mail_ids, and an id without a
// row adds nothing. Callers must match them by LocalId, not by position.
bool MailMetaProvider::GetSearchFlagsByIds(const std::vector<int64_t>& mail_ids,
                                           std::vector<entity::MailSearchFlags>* flags) {
  flags->clear();
  const StatementUse statement = search_flags_.Use([this] {
    return table_->PrepareSelectByKey({"LocalId", "Mailbox", "HasAttachments", "Unread", "Starred"});
  });
  std::vector<int64_t> ids = mail_ids;
  // A sorted copy lets the lookups go through the table in one direction.
  std::ranges::sort(ids);
  // One savepoint spans the lookups, so they need no transaction apiece.
  const bool read = ForEachInSavepoint(connection_, statement.get(), ids, [&](int64_t id) {
    return statement->BindInt64(0, id) && ReadRows(statement.get(), [&](const Statement& row) {
             entity::MailSearchFlags& mail = flags->emplace_back();
             ReadColumns(row, 0, &mail.LocalId, &mail.Mailbox, &mail.HasAttachments, &mail.Unread, &mail.Starred);
           });
  });
  if (!read) flags->clear();
  return read;
}

// Answered from the index alone: the rows of unread mails are spread over the whole table.
bool MailMetaProvider::GetUnreadCounts(std::map<std::string, int64_t>* counts) {
  // GROUP BY gives no row for a mailbox without unread mails, so a mailbox missing from the map
  // has none. After a failure the map is empty as well, and the return value tells the two apart.
  counts->clear();
  const StatementPtr statement =
      table_->PrepareSelect({"Mailbox", "COUNT(*)"}, "INDEXED BY " + table_->UnreadIndexName() +
                                                         " WHERE Unread=1 AND Deleted=0 GROUP BY Mailbox");
  const bool read = ReadRows(
      statement.get(), [&](const Statement& row) { ReadColumn(row, 1, &(*counts)[std::string(row.GetText(0))]); });
  if (!read) counts->clear();
  return read;
}

// An empty mailbox and a failed query both give 0, so the result cannot tell them apart.
int64_t MailMetaProvider::CountMails(const std::string& mailbox) {
  int64_t count = 0;
  const StatementPtr statement = table_->PrepareSelect({"COUNT(*)"}, "WHERE Mailbox=? AND Deleted=0");
  if (statement && statement->BindText(0, mailbox)) ReadFirstValue(statement.get(), &count);
  return count;
}

// Expects a statement made with SizeColumns whose parameters are already bound. It fills just
// those four fields, and gives either the whole result or an empty list.
bool MailMetaProvider::ReadSizeMetas(Statement* statement, std::vector<entity::MailSizeMetaPtr>* metas) const {
  metas->clear();
  const bool read = ReadRows(statement, [&](const Statement& row) {
    auto meta = std::make_shared<entity::MailSizeMeta>();
    ReadColumns(row, 0, &meta->LocalId, &meta->RemoteId, &meta->Mailbox, &meta->Size);
    metas->push_back(std::move(meta));
  });
  if (!read) metas->clear();
  return read;
}

// Newest first, while GetMailboxMetasInRange gives the oldest first.
bool MailMetaProvider::GetUnreadSizeMetas(const std::string& mailbox, std::vector<entity::MailSizeMetaPtr>* metas) {
  const StatementPtr statement =
      table_->PrepareSelect(SizeColumns(), "WHERE Deleted=0 AND Mailbox=? AND Unread=1 ORDER BY ReceivedDate DESC");
  metas->clear();
  return statement && statement->BindText(0, mailbox) && ReadSizeMetas(statement.get(), metas);
}

// Both bounds are left out: "after" 100 and "before" 200 give the dates 101 to 199. A "before" of
// 0 or less is a failure here, not an open end as it is for the pages of GetMailsOfMailbox.
bool MailMetaProvider::GetMailboxMetasInRange(const std::string& mailbox, int64_t after, int64_t before,
                                              std::vector<entity::MailSizeMetaPtr>* metas) {
  metas->clear();
  if (before <= 0) return false;
  const StatementPtr statement = table_->PrepareSelect(
      SizeColumns(), "WHERE Deleted=0 AND Mailbox=? AND ReceivedDate<? AND ReceivedDate>? ORDER BY ReceivedDate");
  // The upper bound is bound first, as the condition names it first; the parameters of the method
  // stand the other way round.
  return statement && BindValues(statement.get(), 0, mailbox, before, after) && ReadSizeMetas(statement.get(), metas);
}

// A mail is as old as the youngest of its dates says: one alone may come from a clock that was wrong. What lies in the
// future is no date.
bool MailMetaProvider::GetBackupCandidates(int64_t after, int64_t before, std::vector<entity::MailSizeMetaPtr>* metas) {
  metas->clear();
  const int64_t now = platform::NowMs();
  if (before <= 0) return false;
  // This is a success with an empty list, so the caller sees that nothing is to be backed up
  // rather than an error.
  if (table_->IsClockFarAhead()) {
    LOG(WARNING) << "No mail is old: the clock is far ahead of the newest one, or wrong.";
    return true;
  }
  // A date later than now counts as 0, so it cannot win the MAX. With now 1000 and the dates 5000,
  // 300 and 400 the mail's date is 400: it is a candidate for "before" 500, but not for 350.
  const auto past = [](const std::string& date) { return "IIF(" + date + ">?1,0," + date + ")"; };
  const std::string date =
      "MAX(" + past("OrigDate") + "," + past("ReceivedDate") + "," + past("LocalReceivedDate") + ")";
  // The parameters are numbered because the date expression stands in the text twice and names now
  // three times each time; ?1 binds it once for all. A mail whose dates all lie in the future
  // comes to 0, which the ">0" leaves out. With several arguments MAX works on one row and is no
  // aggregate.
  const StatementPtr statement =
      table_->PrepareSelect(SizeColumns(), "WHERE Deleted=0 AND RemoteId NOT IN ('-1','-4','-3','-2') AND " + date +
                                               ">0 AND " + date + "<?2 AND ReceivedDate>?3 ORDER BY LocalReceivedDate");
  return statement && BindValues(statement.get(), 0, now, before, after) && ReadSizeMetas(statement.get(), metas);
}

// Asked for apart from the ids: with one more column in its condition the query of a mailbox's ids could not be
// answered from the index alone.
bool MailMetaProvider::GetImportedIds(const std::string& mailbox, std::unordered_set<int64_t>* mail_ids) const {
  // The index is named just for the kinds whose traits have has_earlier_files, as INDEXED BY with
  // an index that does not exist makes the preparation fail.
  const std::string index =
      entity::TraitsOf(account_.kind).has_earlier_files ? "INDEXED BY " + table_->ImportedIndexName() + " " : "";
  const StatementPtr statement =
      table_->PrepareSelect({"LocalId"}, index + "WHERE Imported NOTNULL AND Imported<>0 AND Mailbox=?");
  return statement && statement->BindText(0, mailbox) &&
         ReadRows(statement.get(), [&](const Statement& row) { mail_ids->insert(row.GetInt64(0)); });
}

// Shared walk of GetUidMap, GetRemoteIdMap and GetRemoteIdsOfMailbox. Rows marked Deleted are
// visited too, so their remote ids still count as present. The remote id is a view into the
// current row, so on_mail has to copy what it keeps.
template <class OnMail>
bool MailMetaProvider::VisitRemoteIds(const std::string& mailbox, bool with_imported, OnMail on_mail) const {
  std::unordered_set<int64_t> left_out;
  // The ids to leave out must be complete before the walk starts; if they cannot be read, no mail
  // is visited, rather than imported ones passing as ordinary.
  if (!with_imported && !GetImportedIds(mailbox, &left_out)) return false;
  const StatementPtr statement = table_->PrepareSelect({"RemoteId", "LocalId"}, "WHERE Mailbox=?");
  return statement && statement->BindText(0, mailbox) && ReadRows(statement.get(), [&](const Statement& row) {
           const int64_t mail_id = row.GetInt64(1);
           if (left_out.empty() || !left_out.contains(mail_id)) on_mail(row.GetText(0), mail_id);
         });
}

bool MailMetaProvider::GetUidMap(const std::string& mailbox, bool with_imported, std::vector<UidEntry>* by_uid) {
  by_uid->clear();
  const bool read = VisitRemoteIds(mailbox, with_imported, [&](std::string_view remote_id, int64_t mail_id) {
    int64_t uid = 0;
    const char* end = remote_id.data() + remote_id.size();
    // The whole text must be a positive number: "42" is kept, "42a" stops before its end, and "-3"
    // is not above 0. An empty text or a number too large for 64 bits leaves uid at the 0 it
    // started with, and is dropped as well.
    if (std::from_chars(remote_id.data(), end, uid).ptr == end && uid > 0) by_uid->push_back({uid, mail_id});
  });
  if (!read) by_uid->clear();
  // Sorted so that a caller can search by uid. Entries of equal uid come in no fixed order.
  std::ranges::sort(*by_uid, {}, &UidEntry::uid);
  return read;
}

// The visitor runs while the query is still open, so it should not change the table: SQLite does
// not define whether such changes show up in the running query. When false is returned, some marks
// may have been visited already.
bool MailMetaProvider::VisitMarks(const std::string& mailbox,
                                  const std::function<void(const MarkEntry&)>& visitor) const {
  const StatementPtr statement =
      table_->PrepareSelect({"RemoteId", "LocalId", "Unread", "Starred", "Replied"}, "WHERE Mailbox=? AND Deleted=0");
  return statement && statement->BindText(0, mailbox) && ReadRows(statement.get(), [&](const Statement& row) {
           MarkEntry entry{.uid = ParseUid(row.GetText(0))};
           ReadColumns(row, 1, &entry.mail_id, &entry.unread, &entry.starred, &entry.replied);
           // A uid of 0 stands for a remote id without a usable number, and such a mail is passed
           // over.
           if (entry.uid != 0) visitor(entry);
         });
}

bool MailMetaProvider::GetRemoteIdMap(const std::string& mailbox, bool with_imported,
                                      std::unordered_map<std::string, int64_t>* mail_ids) {
  mail_ids->clear();
  const bool read = VisitRemoteIds(mailbox, with_imported, [&](std::string_view remote_id, int64_t mail_id) {
    // emplace keeps the first mail when two rows have the same remote id; which one that is
    // depends on the order of the query, which is not fixed.
    if (IsValidRemoteId(remote_id)) mail_ids->emplace(remote_id, mail_id);
  });
  if (!read) mail_ids->clear();
  return read;
}

// The remote ids come as they are stored, without the check of GetRemoteIdMap, so markers such as
// '-1' are among them.
bool MailMetaProvider::GetMailRemoteIds(const std::string& mailbox, std::map<int64_t, std::string>* remote_ids) {
  remote_ids->clear();
  const StatementPtr statement = table_->PrepareSelect({"LocalId", "RemoteId"}, "WHERE Mailbox=? AND Deleted=0");
  const bool read =
      statement && statement->BindText(0, mailbox) &&
      ReadRows(statement.get(), [&](const Statement& row) { ReadColumn(row, 1, &(*remote_ids)[row.GetInt64(0)]); });
  if (!read) remote_ids->clear();
  return read;
}

// Imported mails are included, so no ids have to be left out first. The ids are not checked for
// validity, and rows that share a marker become one entry.
bool MailMetaProvider::GetRemoteIdsOfMailbox(const std::string& mailbox, std::unordered_set<std::string>* remote_ids) {
  remote_ids->clear();
  const bool read = VisitRemoteIds(
      mailbox, true, [&](std::string_view remote_id, int64_t mail_id) { remote_ids->emplace(remote_id); });
  if (!read) remote_ids->clear();
  return read;
}

// An empty mailbox name searches the whole account. Rows marked Deleted are found too, and of
// several rows with one remote id just one is reported.
bool MailMetaProvider::FindRemoteIds(const std::string& mailbox, const std::vector<std::string>& remote_ids,
                                     std::unordered_map<std::string, int64_t>* found) {
  found->clear();
  const StatementPtr statement =
      table_->PrepareSelect({"LocalId"}, mailbox.empty() ? "WHERE RemoteId=?" : "WHERE RemoteId=? AND Mailbox=?");
  const bool read = ForEachInSavepoint(connection_, statement.get(), remote_ids, [&](const std::string& remote_id) {
    if (!statement->BindText(0, remote_id) || (!mailbox.empty() && !statement->BindText(1, mailbox))) return false;
    if (int64_t mail_id = 0; ReadFirstValue(statement.get(), &mail_id)) found->emplace(remote_id, mail_id);
    // An id without a row is no failure: the loop goes on, and the id is missing from the map.
    // Only an error of the statement ends it.
    return statement->ok();
  });
  if (!read) found->clear();
  return read;
}

// Many mails can share one marker in RemoteId, so this gives a list, lowest id first, where
// FindRemoteIds gives one id.
bool MailMetaProvider::GetMailIdsByMarker(const std::string& mailbox, const std::string& marker,
                                          std::vector<int64_t>* mail_ids) {
  const StatementPtr statement =
      table_->PrepareSelect({"LocalId"}, "WHERE Mailbox=? AND RemoteId=? AND Deleted=0 ORDER BY LocalId");
  mail_ids->clear();
  return statement && BindValues(statement.get(), 0, mailbox, marker) && ReadValues(statement.get(), mail_ids);
}

// Looks for a local mail with a marker as its RemoteId that is the same as the server's copy. True
// with *mail_id 0 means that none was found, false that a query failed. When exactly is set, date
// and size must agree; otherwise SentId is tried first, then the Message-ID with its date.
bool MailMetaProvider::FindWaitingMail(const std::string& mailbox, const ServerCopy& copy, bool exactly,
                                       int64_t* mail_id) {
  *mail_id = 0;
  const auto is_any = [](int64_t, std::string_view) { return true; };
  const auto is_same = [&](int64_t date, std::string_view) {
    return entity::IsSameMessage({copy.message_id, date}, {copy.message_id, copy.orig_date});
  };
  // The mailbox is bound first and the values follow, so each condition must begin with the
  // mailbox. Each condition also has a kept statement of its own, since a kept one stays prepared
  // for one text.
  const auto find = [&](KeptStatement* kept, const auto& is_wanted, const char* condition, const auto&... values) {
    const StatementUse statement = kept->Use([&] {
      return table_->PrepareSelect({"LocalId", "OrigDate", "Subject"},
                                   std::string("WHERE Deleted=0 AND ") + condition + " ORDER BY +LocalId");
    });
    if (!statement || !BindValues(statement.get(), 0, mailbox, values...)) return false;
    // Stops at the first row that fits, which is the one with the lowest LocalId.
    while (*mail_id == 0 && statement->Step()) {
      if (is_wanted(statement->GetInt64(1), statement->GetText(2))) *mail_id = statement->GetInt64(0);
    }
    return statement->ok();
  };
  // After a new UIDVALIDITY all mails of a mailbox wait. "+" makes the index of the column without it serve.
  if (exactly && copy.message_id.empty()) {
    const auto fits = [&](int64_t date, std::string_view subject) {
      // The query has compared the size already: 500 IN (Size,0) holds for a Size of 500 alone.
      // With a size of 0 it holds for each row, so the original date must decide instead. A copy
      // without a subject leaves the subject uncompared.
      return (copy.size != 0 || date == copy.orig_date) && (!copy.subject || subject == *copy.subject);
    };
    return find(&waiting_date_, fits, "Mailbox=? AND +RemoteId IN ('-1','-3') AND ReceivedDate=? AND ? IN (Size,0)",
                copy.received_date, copy.size);
  }
  if (exactly) {
    return find(&waiting_same_, is_same,
                "+Mailbox=? AND +RemoteId IN ('-1','-3') AND MessageId=? AND +ReceivedDate=? AND +Size=?",
                copy.message_id, copy.received_date, copy.size);
  }
  // find returns false for an error, not for a missing mail, so this gives up only after a failed
  // query. Not each table has the SentId column, and naming it without asking would make the
  // preparation fail.
  if (!copy.sent_id.empty() && table_->Has("SentId") &&
      !find(&waiting_sent_, is_any, "Mailbox=? AND RemoteId='-1' AND SentId=?", copy.sent_id)) {
    return false;
  }
  // A mail found by SentId wins. Without a Message-ID there is nothing more to compare, and the
  // search ends as a success without a mail.
  return *mail_id != 0 || copy.message_id.empty() ||
         find(&waiting_message_, is_same, "+Mailbox=? AND +RemoteId IN ('-1','-3') AND MessageId=?", copy.message_id);
}

// Searches all mailboxes, includes rows marked Deleted and does not compare dates;
// FindSameMessages does that.
bool MailMetaProvider::GetMailIdsByMessageId(const std::string& message_id, std::vector<int64_t>* mail_ids) {
  const StatementPtr statement = table_->PrepareSelect({"LocalId"}, "WHERE MessageId=?");
  mail_ids->clear();
  return statement && statement->BindText(0, message_id) && ReadValues(statement.get(), mail_ids);
}

bool MailMetaProvider::GetUnboundMails(const std::string& mailbox, std::vector<int64_t>* mail_ids) {
  // IFNULL lets NULL pass as 0, so mails with NULL, 0 or 1 in Imported are returned and those with
  // 2 or more are not.
  const StatementPtr statement = table_->PrepareSelect(
      {"LocalId"}, "WHERE Mailbox=? AND RemoteId='-3' AND Deleted=0 AND IFNULL(Imported,0)<2 ORDER BY LocalId");
  mail_ids->clear();
  return statement && statement->BindText(0, mailbox) && ReadValues(statement.get(), mail_ids);
}

// An id without a row adds nothing, so the result can be shorter than mail_ids and must not be
// matched with it by position.
bool MailMetaProvider::CollectRemoteIds(const std::vector<int64_t>& mail_ids, std::vector<std::string>* remote_ids) {
  remote_ids->clear();
  const StatementPtr statement = table_->PrepareSelectByKey({"RemoteId"});
  const bool read = ForEachInSavepoint(connection_, statement.get(), mail_ids, [&](int64_t id) {
    return statement->BindInt64(0, id) &&
           ReadRows(statement.get(), [&](const Statement& row) { ReadColumn(row, 0, &remote_ids->emplace_back()); });
  });
  if (!read) remote_ids->clear();
  return read;
}

bool MailMetaProvider::GetRemoteIdsByImported(int value, std::vector<std::string>* remote_ids) {
  const StatementPtr statement = table_->PrepareSelect({"RemoteId"}, WhereImported(value));
  remote_ids->clear();
  return statement && statement->BindInt64(0, value) && ReadValues(statement.get(), remote_ids);
}

bool MailMetaProvider::GetMailIdsByImported(int value, const std::string& mailbox, std::vector<int64_t>* mail_ids) {
  const StatementPtr statement =
      table_->PrepareSelect({"LocalId"}, WhereImported(value) + (mailbox.empty() ? "" : " AND Mailbox=?"));
  mail_ids->clear();
  // The second parameter exists only when a mailbox was given; binding it otherwise would fail.
  return statement && statement->BindInt64(0, value) && (mailbox.empty() || statement->BindText(1, mailbox)) &&
         ReadValues(statement.get(), mail_ids);
}

bool MailMetaProvider::GetMailboxesByImported(int value, std::vector<std::string>* mailboxes) {
  const StatementPtr statement = table_->PrepareSelect({"DISTINCT Mailbox"}, WhereImported(value));
  mailboxes->clear();
  return statement && statement->BindInt64(0, value) && ReadValues(statement.get(), mailboxes);
}

// The answer is in *found; the return value tells whether the query worked. Only 2 and 3 in
// Imported count here, while GetImportedIds takes each value but 0 and NULL.
bool MailMetaProvider::HasImportedMails(const std::string& mailbox, bool* found) {
  *found = false;
  const std::string index =
      entity::TraitsOf(account_.kind).has_earlier_files ? "INDEXED BY " + table_->ImportedIndexName() + " " : "";
  const StatementPtr statement = table_->PrepareSelect(
      {"LocalId"}, index + "WHERE Deleted=0 AND Mailbox=? AND (Imported=? OR Imported=?) LIMIT 1");
  if (!statement || !BindValues(statement.get(), 0, mailbox, 2, 3)) return false;
  *found = statement->Step();
  // Step gives no row both at the end and on an error, and ok tells which it was.
  return statement->ok();
}

}  // namespace storage
