/*
 * Creates the smaller tables of the mail database and runs the statements of those that are more
 * than a definition. The record tables take their columns from the constexpr lists, so one list
 * serves for creating the table as well as for binding and reading its records; the other tables
 * spell out their SQL. Creation is written so that it can run again on a database that has the
 * tables already. SearchSyncTable works as a queue: Queue and QueueFromQuery put entries in,
 * ReadBatch reads some from both ends, and reading leaves them in the table.
 */
#include "storage/mail/queue_tables.h"

#include <algorithm>

namespace storage {
namespace {

using entity::Automator;
// An INTEGER PRIMARY KEY is SQLite's rowid itself, so a row that is inserted with NULL there gets
// a free number from the database.
constexpr RecordColumn<Automator> kAutomatorColumns[] = {
    MapNumberOrNull<Automator, &Automator::Id>("Id", "INTEGER PRIMARY KEY"),
    MapColumn<Automator, &Automator::Type>("Type", "INTEGER"),
    MapColumn<Automator, &Automator::MailId>("MailId", "INTEGER"),
    MapColumn<Automator, &Automator::RemoteId>("RemoteId", "TEXT"),
    MapColumn<Automator, &Automator::Mailbox>("Mailbox", "TEXT"),
    MapColumn<Automator, &Automator::Param>("Param", "TEXT"),
};

using entity::SyncInfo;
constexpr RecordColumn<SyncInfo> kSyncColumns[] = {
    MapNumberOrNull<SyncInfo, &SyncInfo::LocalId>("LocalId", "INTEGER PRIMARY KEY"),
    MapColumn<SyncInfo, &SyncInfo::MailId>("MailId", "INTEGER"),
    MapColumn<SyncInfo, &SyncInfo::RemoteId>("RemoteId", "TEXT"),
    MapColumn<SyncInfo, &SyncInfo::Mailbox>("Mailbox", "TEXT"),
    MapColumn<SyncInfo, &SyncInfo::MailboxDest>("MailboxDest", "TEXT"),
    MapColumn<SyncInfo, &SyncInfo::Type>("Type", "INTEGER"),
};

// There is no key here: the same person may have several rows for one Uid and Sequence, which
// differ in ReplyTime.
constexpr RecordColumn<CalendarReply> kReplyColumns[] = {
    MapColumn<CalendarReply, &CalendarReply::ReplyTime>("ReplyTime", "INTEGER"),
    MapColumn<CalendarReply, &CalendarReply::Status>("Status", "INTEGER"),
    MapColumn<CalendarReply, &CalendarReply::Uid>("Uid", "TEXT"),
    MapColumn<CalendarReply, &CalendarReply::Sequence>("Sequence", "INTEGER"),
    MapColumn<CalendarReply, &CalendarReply::Replyer>("Replyer", "TEXT"),
};

// NOT NULL is needed beside PRIMARY KEY, because SQLite otherwise accepts NULL in a key that is
// not an INTEGER. The key is also what lets SetStat replace the row of a meeting.
constexpr RecordColumn<MeetingStat> kStatColumns[] = {
    MapColumn<MeetingStat, &MeetingStat::CalUid>("CalUid", "TEXT PRIMARY KEY NOT NULL"),
    MapColumn<MeetingStat, &MeetingStat::MailTime>("MailTime", "INTEGER"),
    MapColumn<MeetingStat, &MeetingStat::MeetingStatus>("MeetingStatus", "INTEGER"),
    MapColumn<MeetingStat, &MeetingStat::CorrespondSequence>("CorrespondSequence", "INTEGER"),
    MapColumn<MeetingStat, &MeetingStat::EndTime>("EndTime", "INTEGER"),
};

}  // namespace

AutomatorTable::AutomatorTable(Connection2* connection, entity::AccountKind account_kind)
    : RecordTable(connection, "Automator", account_kind, kAutomatorColumns) {}

bool AutomatorTable::CreateTable() {
  if (!CreateColumns()) return false;
  // The result does not count: without the index a search by MailId finds the same rows, only more
  // slowly.
  CreateIndex({"MailId"});
  return true;
}

SyncTable::SyncTable(Connection2* connection, entity::AccountKind account_kind)
    : RecordTable(connection, "Sync", account_kind, kSyncColumns) {}

bool SyncTable::CreateTable() {
  if (!CreateColumns()) return false;
  CreateIndex({"MailId"});
  return true;
}

bool RuledMailTable::CreateTable() {
  // As the key, a fingerprint can be there once only; a plain INSERT of the same one again is a
  // conflict.
  return connection()->Execute("CREATE TABLE IF NOT EXISTS RuledMail(Fingerprint INTEGER PRIMARY KEY)");
}

bool BegunMoveTable::CreateTable() {
  return connection()->Execute(
      "CREATE TABLE IF NOT EXISTS BegunMove(SyncId INTEGER PRIMARY KEY,MailId INTEGER,UidValid INTEGER,UidNext "
      "INTEGER)");
}

bool AgreedStatusTable::CreateTable() {
  return connection()->Execute(
      "CREATE TABLE IF NOT EXISTS AgreedStatus(Mailbox TEXT PRIMARY KEY,UidValid INTEGER,UidNext INTEGER,"
      "Messages INTEGER,Unseen INTEGER,Change INTEGER,Complete INTEGER)");
}

bool BegunFolderChangeTable::CreateTable() {
  return connection()->Execute(
      "CREATE TABLE IF NOT EXISTS BegunFolderChange(Mailbox TEXT PRIMARY KEY,Target TEXT,Delimiter TEXT)");
}

bool UnwantedFolderTable::CreateTable() {
  return connection()->Execute("CREATE TABLE IF NOT EXISTS UnwantedFolder(Mailbox TEXT PRIMARY KEY)");
}

bool SearchSyncTable::CreateTable() {
  // LocalId as the key is what makes a later entry push out the earlier one: a mail queued with
  // kIndex and then with kRemove has a single row, of Type 2.
  return connection()->Execute("CREATE TABLE IF NOT EXISTS SearchSync(LocalId INTEGER PRIMARY KEY,Type INTEGER)");
}

bool SearchSyncTable::QueueFromQuery(const std::string& source_table, const std::string& column, int type) {
  // An empty name would leave a hole in the SQL text that is put together below.
  if (source_table.empty() || column.empty()) return false;
  // SQL can bind values but not names, so the table and the column are joined into the text and
  // only the type is bound. A mail that the source names twice still ends as one row, because of
  // OR REPLACE. The statement is a temporary that lives to the end of this expression, so it
  // outlasts RunWith.
  return RunWith(
      PrepareStatement("INSERT OR REPLACE INTO SearchSync SELECT " + column + ",? FROM " + source_table).get(), type);
}

bool SearchSyncTable::Queue(int64_t mail_id, int type) {
  // The values are bound in the order of these columns, so both lists must change together.
  const StatementUse statement = queue_.Use([this] {
    return PrepareInsert({"LocalId", "Type"}, InsertMode::kReplace);
  });
  return RunWith(statement.get(), mail_id, type);
}

// From both ends: of a mailbox that is new here the newest mails come first, and what arrives later comes last. Neither
// has to wait for all the rest.
bool SearchSyncTable::ReadBatch(int limit, std::vector<Entry>* entries) {
  entries->clear();
  const StatementUse statement = batch_.Use([this] {
    return PrepareSelect({"LocalId", "Type"},
                         "WHERE LocalId IN(SELECT LocalId FROM SearchSync ORDER BY LocalId DESC LIMIT ?1) "
                         "OR LocalId IN(SELECT LocalId FROM SearchSync ORDER BY LocalId LIMIT ?1) ORDER BY LocalId");
  });
  // Parameters count from 0 here, and ?1 stands in both subqueries, so one bind serves both. With
  // limit 100 and ids 1 to 1000 in the queue, the batch is 1 to 50 and 951 to 1000, in rising
  // order. In a short queue the halves overlap, but each row still comes once. An odd limit is
  // rounded down, 5 giving four rows at most; a limit of 1 still takes one from each end, so two
  // rows may come.
  if (!statement || !statement->BindInt64(0, std::max(limit / 2, 1))) return false;
  const bool read = ReadRows(statement.get(), [&](const Statement& row) {
    Entry& entry = entries->emplace_back();
    ReadColumns(row, 0, &entry.LocalId, &entry.Type);
  });
  // Half a batch is dropped when reading breaks off; its rows are still queued. So false means
  // either an empty queue or a failure.
  if (!read) entries->clear();
  return !entries->empty();
}

int64_t SearchSyncTable::Count() {
  int64_t count = 0;
  const StatementUse statement = count_.Use([this] { return PrepareSelect({"COUNT(*)"}); });
  ReadFirstValue(statement.get(), &count);
  return count;
}

// 0 is free for this, as the values of the enum begin at 1. It is also the answer when the
// statement cannot be prepared or bound.
int SearchSyncTable::GetType(int64_t mail_id) {
  int type = 0;
  const StatementUse statement = type_.Use([this] { return PrepareSelectByKey({"Type"}); });
  if (statement && statement->BindInt64(0, mail_id)) ReadFirstValue(statement.get(), &type);
  return type;
}

bool ScheduleMailTable::CreateTable() {
  // Without a key the table itself does not keep a mail from having two rows.
  return connection()->Execute("CREATE TABLE IF NOT EXISTS ScheduleMail(MailId INTEGER,ScheduleDate INTEGER)");
}

bool MailPropertyTable::CreateTable() {
  // AUTOINCREMENT keeps the id of a deleted property from being given out again. SQLite obeys ON
  // DELETE CASCADE only on a connection where foreign keys are switched on.
  if (!connection()->Execute("CREATE TABLE IF NOT EXISTS MailProperty("
                             "PropertyId INTEGER PRIMARY KEY AUTOINCREMENT NOT NULL,"
                             "MailId INTEGER REFERENCES MailMeta(LocalId) ON DELETE CASCADE,Type INTEGER,"
                             "Prop1 BLOB,Prop2 BLOB,Prop3 BLOB,Prop4 BLOB)")) {
    return false;
  }
  // MailId comes first, so the index serves a search by mail alone, and the cascade, as well as
  // one by mail and type.
  CreateIndex({"MailId", "Type"});
  return true;
}

bool ReachedRecipientTable::CreateTable() {
  // The three columns are the key together: another Text of the same message to the same recipient
  // is a row of its own, the same Text again is a conflict.
  return connection()->Execute(
      "CREATE TABLE IF NOT EXISTS ReachedRecipient(MessageId TEXT,Text TEXT,Recipient TEXT,Time INTEGER,"
      "PRIMARY KEY(MessageId,Text,Recipient))");
}

bool ImportedMailTable::CreateTable() {
  return connection()->Execute(
      "CREATE TABLE IF NOT EXISTS ImportedMail(Fingerprint INTEGER PRIMARY KEY,Import INTEGER)");
}

CalendarReplyTable::CalendarReplyTable(Connection2* connection, entity::AccountKind account_kind)
    : RecordTable(connection, "CalendarReply", account_kind, kReplyColumns) {}

bool CalendarReplyTable::CreateTable() {
  if (!CreateColumns()) return false;
  // These are the first two columns that HasReply compares.
  CreateIndex({"Uid", "Sequence"});
  return true;
}

bool CalendarReplyTable::AddReply(const CalendarReply& reply) {
  const StatementPtr statement = PrepareInsertRecord();
  return statement && BindRecord(statement.get(), reply) && statement->Run();
}

bool CalendarReplyTable::HasReply(const CalendarReply& reply, bool* found) {
  // A stored reply of time 200 answers for one of time 150 or 200, but not for one of time 250,
  // which is newer. One row is enough to know.
  const StatementPtr statement =
      PrepareSelect({"Status"}, "WHERE Uid=? AND Sequence=? AND Replyer=? AND ReplyTime>=? LIMIT 1");
  *found = false;
  if (!statement || !BindValues(statement.get(), 0, reply.Uid, reply.Sequence, reply.Replyer, reply.ReplyTime)) {
    return false;
  }
  *found = statement->Step();
  // Step is false both when no row matches and when it fails; ok() tells these apart, so `found`
  // counts only when this returns true.
  return statement->ok();
}

MeetingStatTable::MeetingStatTable(Connection2* connection, entity::AccountKind account_kind)
    : RecordTable(connection, "MeetingStat", account_kind, kStatColumns) {}

bool MeetingStatTable::CreateTable() {
  // Here a failed index does count as a failure, unlike in the other tables of this kind.
  return CreateColumns() && CreateIndex({"EndTime"});
}

bool MeetingStatTable::GetStat(const std::string& uid, MeetingStat* stat) {
  const StatementPtr statement = PrepareSelectRecords(WhereKey());
  return statement && statement->BindText(0, uid) &&
         ReadRows(statement.get(), [&](const Statement& row) { ReadRecord(row, stat); });
}

bool MeetingStatTable::SetStat(const MeetingStat& stat) {
  // Replacing writes the whole row: a field that the caller did not fill overwrites the stored
  // value.
  const StatementPtr statement = PrepareInsertRecord(InsertMode::kReplace);
  return statement && BindRecord(statement.get(), stat) && statement->Run();
}

bool RoravUidTable::CreateTable() {
  if (!connection()->Execute("CREATE TABLE IF NOT EXISTS WebmailUID(Uid TEXT PRIMARY KEY,Emid TEXT)")) return false;
  CreateIndex({"Emid"});
  return true;
}

// `deleted` tells mails that were deleted here from those that damage has taken.
bool PopUidTable::CreateTable() {
  // A new table has `deleted` from the start, so the step that adds it is skipped for it.
  constexpr char kCreate[] =
      "CREATE TABLE IF NOT EXISTS pop_uid_table(uid TEXT PRIMARY KEY,received_time INTEGER,deleted INTEGER DEFAULT 0)";
  // NOTNULL matters: a single NULL in the list would make NOT IN true for no row, and nothing
  // would be marked.
  constexpr char kAddDeleted[] =  // in a file of an earlier version whatever has no mail any more was deleted
      "ALTER TABLE pop_uid_table ADD COLUMN deleted INTEGER DEFAULT 0;"
      "UPDATE pop_uid_table SET deleted=1 "
      "WHERE uid NOT IN (SELECT RemoteId FROM MailMeta WHERE Deleted=0 AND RemoteId NOTNULL)";
  // The first trigger sees rows of MailMeta that are removed. The second copies the flag when it
  // is changed, so a mail that is taken back from Deleted 1 to 0 is unmarked as well. MailMeta
  // must exist before, or SQLite refuses to create them.
  constexpr char kMarkDeleted[] =
      "CREATE TRIGGER IF NOT EXISTS MarkDeletedPopUid AFTER DELETE ON MailMeta "
      "BEGIN UPDATE pop_uid_table SET deleted=1 WHERE uid=OLD.RemoteId; END;"
      "CREATE TRIGGER IF NOT EXISTS MarkRecycledPopUid AFTER UPDATE OF Deleted ON MailMeta "
      "BEGIN UPDATE pop_uid_table SET deleted=NEW.Deleted WHERE uid=NEW.RemoteId; END";
  // SQLite has no IF NOT EXISTS for a column, and adding it twice is an error, so the names are
  // looked up first. The triggers write to `deleted` and therefore come last.
  return connection()->Execute(kCreate) &&
         (std::ranges::count(ReadColumnNames(), "deleted") > 0 || connection()->Execute(kAddDeleted)) &&
         connection()->Execute(kMarkDeleted);
}

}  // namespace storage
