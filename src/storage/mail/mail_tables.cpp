/*
 * Maps the members of mail, mailbox, attachment and body records to SQL columns, and makes and
 * upgrades the tables that hold them. Each column list is fixed at compile time and goes to
 * RecordTable together with the account kind; an entry gives a column's name, SQL type and the
 * kinds it is for. New files get their columns and indexes from CreateTable, older ones through
 * the Add and Drop steps, so a column's type is often written in both places and must agree. The
 * mail table also compares the clock with the dates of mails and with what it noted of the clock
 * on earlier calls.
 */
#include "storage/mail/mail_tables.h"

#include <algorithm>

#include "entity/account_traits.h"
#include "platform/base/time.h"
#include "storage/base/kv_table.h"

namespace storage {
namespace {

// The schema under which content.db is attached. Statements that create or alter the table must
// name it, or SQLite would take them to mean the main file.
constexpr char kContentSchema[] = "content";
// With AUTOINCREMENT SQLite does not give the number of a deleted row to a new one, so a MailId
// left in another table cannot come to mean a later mail.
constexpr char kMailKey[] = "INTEGER PRIMARY KEY AUTOINCREMENT";

using entity::MailMeta;
template <auto member>
constexpr auto Meta(const char* name, const char* type, AccountKinds kinds = kEveryKind) {
  return MapColumn<MailMeta, member>(name, type, kinds);
}
// Imported, ViduduzeTag, ExtraInfos, ShowOneRcpt, has_calendar, IsPromotion, SentId and
// LocalReceivedDate are spelled out again in the Add functions of MailMetaTable; a change of type
// here has to be made there, too.
constexpr RecordColumn<MailMeta> kMailMetaColumns[] = {
    MapNumberOrNull<MailMeta, &MailMeta::LocalId>("LocalId", kMailKey),
    Meta<&MailMeta::RemoteId>("RemoteId", "TEXT"),
    Meta<&MailMeta::OrigDate>("OrigDate", "INTEGER"),
    Meta<&MailMeta::ReceivedDate>("ReceivedDate", "INTEGER"),
    Meta<&MailMeta::DeleteDate>("DeleteDate", "INTEGER"),
    Meta<&MailMeta::Size>("Size", "INTEGER"),
    Meta<&MailMeta::HasAttachments>("HasAttachments", "INTEGER"),
    Meta<&MailMeta::HugeAttachmentChecked>("HugeAttachmentChecked", "INTEGER"),
    Meta<&MailMeta::Starred>("Starred", "INTEGER"),
    Meta<&MailMeta::Unread>("Unread", "INTEGER"),
    Meta<&MailMeta::Deleted>("Deleted", "INTEGER"),
    Meta<&MailMeta::Replied>("Replied", "INTEGER"),
    Meta<&MailMeta::Forwarded>("Forwarded", "INTEGER"),
    Meta<&MailMeta::DispositionNotifycationSent>("DispositionNotifycationSent", "INTEGER"),
    Meta<&MailMeta::Mailbox>("Mailbox", "TEXT"),
    Meta<&MailMeta::Subject>("Subject", "TEXT"),
    Meta<&MailMeta::Summary>("Summary", "TEXT"),
    Meta<&MailMeta::Froms>("Froms", "TEXT"),
    Meta<&MailMeta::Sender>("Sender", "TEXT"),
    Meta<&MailMeta::Tos>("Tos", "TEXT"),
    Meta<&MailMeta::Ccs>("Ccs", "TEXT"),
    Meta<&MailMeta::Bccs>("Bccs", "TEXT"),
    Meta<&MailMeta::ReplyTos>("ReplyTos", "TEXT"),
    Meta<&MailMeta::DispositionNotifycationTos>("DispositionNotifycationTos", "TEXT"),
    Meta<&MailMeta::MessageId>("MessageId", "TEXT"),
    Meta<&MailMeta::ReferenceIds>("ReferenceIds", "TEXT"),
    Meta<&MailMeta::InReplyTos>("InReplyTos", "TEXT"),
    Meta<&MailMeta::Topicid>("Topicid", "TEXT"),
    Meta<&MailMeta::PreferredCharset>("PreferredCharset", "TEXT"),
    Meta<&MailMeta::RoravReferenceInfo>("RoravReferenceInfo", "TEXT", kOnlyWebmail),
    MapNumberOrNull<MailMeta, &MailMeta::Imported>("Imported", "INTEGER"),  // few rows are, and only they are indexed
    Meta<&MailMeta::ViduduzeTag>("ViduduzeTag", "TEXT", kOnlyWebmail),
    Meta<&MailMeta::ExtraInfos>("ExtraInfos", "TEXT"),
    Meta<&MailMeta::ShowOneRcpt>("ShowOneRcpt", "INTEGER"),
    Meta<&MailMeta::ASMessageClass>("ASMessageClass", "TEXT", kOnlyActiveSync),
    Meta<&MailMeta::has_calendar>("has_calendar", "INTEGER"),
    Meta<&MailMeta::IsPromotion>("IsPromotion", "INTEGER"),
    Meta<&MailMeta::SentId>("SentId", "TEXT", kMime),
    Meta<&MailMeta::LocalReceivedDate>("LocalReceivedDate", "INTEGER"),
};

using entity::Mailbox;
template <auto member>
constexpr auto Box(const char* name, const char* type, AccountKinds kinds = kEveryKind) {
  return MapColumn<Mailbox, member>(name, type, kinds);
}
constexpr auto kWithSelectable = static_cast<AccountKinds>(kOnlyImap | kOnlyActiveSync);
// The order counts: MailboxProvider::Upgrade writes the first eight columns only, Id to
// Selectable, to a table that has no others yet. A new column belongs behind them.
constexpr RecordColumn<Mailbox> kMailboxColumns[] = {
    Box<&Mailbox::Id>("Id", "TEXT PRIMARY KEY"),
    Box<&Mailbox::Parent>("Parent", "TEXT"),
    Box<&Mailbox::DisplayName>("DisplayName", "TEXT"),
    Box<&Mailbox::Type>("Type", "INTEGER"),
    Box<&Mailbox::SyncState>("SyncState", "INTEGER"),
    Box<&Mailbox::Remind>("Remind", "INTEGER"),
    Box<&Mailbox::UIFlags>("UIFlags", "INTEGER"),
    Box<&Mailbox::Selectable>("Selectable", "INTEGER", kWithSelectable),
    Box<&Mailbox::UidValid>("UidValid", "INTEGER", kOnlyImap),
    Box<&Mailbox::ServerFlags>("ServerFlags", "INTEGER DEFAULT 0", kOnlyImap),
    Box<&Mailbox::ActiveSyncFolderType>("ActiveSyncFolderType", "INTEGER", kOnlyActiveSync),
    Box<&Mailbox::ActiveSyncKey>("ActiveSyncKey", "TEXT", kOnlyActiveSync),
};

using entity::MailAttachment;
template <auto member>
constexpr auto Part(const char* name, const char* type, AccountKinds kinds = kEveryKind) {
  // The member may be one of a derived record, such as RoravType, while the column still belongs
  // to a list of MailAttachment.
  return MapColumn<MailAttachment, member>(name, type, kinds);
}
using Rorav = entity::RoravMailAttachment;
using Mime = entity::IMFMailAttachment;
using ActiveSync = entity::ActiveSyncMailAttachment;
using Huge = entity::HugeMailAttachment;
// TransferEncoding and DispositionFileName stand here twice, since two record types have members
// of these names. Their kinds must not overlap, because SQLite refuses a table with two columns of
// one name.
constexpr RecordColumn<MailAttachment> kAttachmentColumns[] = {
    MapNumberOrNull<MailAttachment, &MailAttachment::LocalId>("LocalId", kMailKey),
    Part<&MailAttachment::MailId>("MailId", "INTEGER"),
    Part<&MailAttachment::AttachmentType>("AttachmentType", "INTEGER"),
    Part<&MailAttachment::Size>("Size", "INTEGER"),
    Part<&MailAttachment::TransferredSize>("TransferredSize", "INTEGER"),
    Part<&MailAttachment::Name>("Name", "TEXT"),
    Part<&MailAttachment::ContentType>("ContentType", "TEXT"),
    Part<&MailAttachment::ContentId>("ContentId", "TEXT"),
    Part<&MailAttachment::LocalPath>("LocalPath", "TEXT"),
    Part<&Rorav::RoravType>("RoravType", "INTEGER", kOnlyWebmail),
    Part<&Rorav::RoravOwnedInfo>("RoravOwnedInfo", "TEXT", kOnlyWebmail),
    Part<&Rorav::RoravReferenceInfo>("RoravReferenceInfo", "TEXT", kOnlyWebmail),
    Part<&Mime::RemoteId>("RemoteId", "TEXT", kMime),
    Part<&Mime::TransferEncoding>("TransferEncoding", "TEXT", kMime),
    Part<&Mime::DispositionFileName>("DispositionFileName", "TEXT", kMime),
    Part<&ActiveSync::TransferEncoding>("TransferEncoding", "TEXT", kOnlyActiveSync),
    Part<&ActiveSync::DispositionFileName>("DispositionFileName", "TEXT", kOnlyActiveSync),
    Part<&ActiveSync::ASOid>("ASOid", "TEXT", kOnlyActiveSync),
    Part<&ActiveSync::ASFileReference>("ASFileReference", "TEXT", kOnlyActiveSync),
    Part<&Huge::HudgeAttachUrl>("HudgeAttachUrl", "TEXT"),
    Part<&Huge::HudgeAttachExpiredDate>("HudgeAttachExpiredDate", "INTEGER"),
};

using entity::MailContent;
template <auto member>
constexpr auto Body(const char* name, const char* type, AccountKinds kinds = kEveryKind) {
  return MapColumn<MailContent, member>(name, type, kinds);
}
// Bodies are large, and stay in place until the statement has run.
constexpr RecordColumn<MailContent> kOrigBody = {
    "OrigBody", "TEXT", kEveryKind,
    [](Statement* statement, int index, const MailContent& content) {
      // A body that has not come is stored as NULL, an empty one as empty text, so the two can be
      // told apart after reading. The content must outlive the run of the statement.
      return content.OrigBody ? statement->BindTextInPlace(index, *content.OrigBody) : statement->BindNull(index);
    },
    [](const Statement& statement, int column, MailContent* content) {
      // NULL leaves the pointer as it was, which is null in a new record; ConvertContentToText
      // takes that as a body that has not come.
      if (statement.GetType(column) == Statement::kNull) return;
      content->OrigBody = std::make_shared<std::string>(statement.GetText(column));
    }};
constexpr RecordColumn<MailContent> kContentColumns[] = {
    MapNumberOrNull<MailContent, &MailContent::LocalId>("LocalId", kMailKey),
    Body<&MailContent::MailId>("MailId", "INTEGER"),
    Body<&MailContent::ContentType>("ContentType", "INTEGER"),
    kOrigBody,
    Body<&entity::IMFMailContent::RemoteId>("RemoteId", "TEXT", kAllButWebmail),
    Body<&entity::IMFMailContent::Charset>("Charset", "TEXT", kAllButWebmail),
    Body<&entity::IMFMailContent::TransferEncoding>("TransferEncoding", "TEXT", kAllButWebmail),
    Body<&MailContent::CompressType>("CompressType", "INTEGER DEFAULT 0"),
    Body<&MailContent::Form>("Form", "INTEGER DEFAULT 0"),
};

}  // namespace

MailMetaTable::MailMetaTable(Connection2* connection, entity::AccountKind account_kind)
    : RecordTable(connection, "MailMeta", account_kind, kMailMetaColumns), account_kind_(account_kind) {}

// The result tells of the columns alone; that of each CreateIndex is not looked at. SQLite uses an
// index with a WHERE only for queries whose own conditions imply it.
bool MailMetaTable::CreateTable() {
  if (!CreateColumns()) return false;
  CreateIndex({"Mailbox", "RemoteId"});
  CreateIndex({"MessageId"});
  // Rows with NULL stay out as well as those with empty text, because NULL<>'' is not true in SQL.
  CreateIndex({"Topicid"}, false, "WHERE Topicid<>''");
  CreateIndex({"InReplyTos"}, false, "WHERE InReplyTos<>''");
  // A comparison such as Imported=5 implies NOTNULL, so it can use this index without repeating
  // the condition.
  if (entity::TraitsOf(account_kind_).has_earlier_files) CreateIndex({"Imported"}, false, "WHERE Imported NOTNULL");
  CreateIndex({"Mailbox", "Unread"}, false, "WHERE Unread=1");
  // Gives the mails of one mailbox in the order of their dates without sorting.
  CreateIndex({"Mailbox", "ReceivedDate"});
  if (entity::TraitsOf(account_kind_).lists_starred_folder) CreateIndex({"RemoteId"});  // they lie in all folders
  // Having Deleted in the index, SQLite can count the unread mails of a mailbox that are not
  // deleted without reading their rows.
  CreateIndex({"Mailbox", "Unread", "Deleted"}, false, "WHERE Unread=1");
  // A row leaves this index as soon as it gets a summary, even an empty one, so it holds just the
  // mails still without.
  CreateIndex({"Mailbox", "Summary"}, false, "WHERE Summary IS NULL");
  return true;
}

// False for an existing table of a kind without earlier files. ViduduzeTag is passed over, not
// failed, for kinds that lack it, and ExtraInfos still follows.
bool MailMetaTable::AddImportColumns() {
  if (!Exists()) return true;
  return entity::TraitsOf(account_kind_).has_earlier_files && AddColumn("Imported INTEGER") &&
         (!Has("ViduduzeTag") || AddColumn("ViduduzeTag TEXT")) && AddColumn("ExtraInfos TEXT");
}

bool MailMetaTable::AddShowOneRcpt() {
  return !Exists() || (entity::TraitsOf(account_kind_).has_earlier_files && AddColumn("ShowOneRcpt INTEGER"));
}

// From this step on has_earlier_files is no longer asked, so the steps run for every kind.
bool MailMetaTable::AddHasCalendar() {
  return !Exists() || AddColumn("has_calendar INTEGER");
}

bool MailMetaTable::AddIsPromotion() {
  return !Exists() || AddColumn("IsPromotion INTEGER");
}

// The index was one of all rows; CreateTable makes it anew. So it is with the next step.
bool MailMetaTable::AddSentId() {
  if (!Exists()) return true;
  // An index is named after its columns alone, so the old one would hold the name that the one
  // with a WHERE needs.
  DropIndex({"Topicid"});
  return !Has("SentId") || AddColumn("SentId TEXT");
}

bool MailMetaTable::DropImportedIndex() {
  return !Exists() || DropIndex({"Imported"});
}

// Mails already there get the moment of the upgrade as their arrival, in milliseconds: 1700000000
// seconds become 1700000000000. IsClockFarAhead reads the column in that unit.
bool MailMetaTable::AddLocalReceivedDate() {
  return !Exists() || (AddColumn("LocalReceivedDate INTEGER") &&
                       RunWith(PrepareUpdate({"LocalReceivedDate"}, {}).get(), platform::NowSeconds() * 1000));
}

// A day is 86,400,000 ms and thirty are 2,592,000,000, more than 32 bits with a sign can hold;
// hence int64_t from the first factor on.
constexpr int64_t kDayMs = int64_t{24} * 60 * 60 * 1000, kFarMs = 30 * kDayMs;

// Writes to the database although const. A leap is the first look, a step back of more than a day,
// or one forward of more than thirty since the last noted look; the steady time then starts at
// now. A program not run for over thirty days has the same effect.
int64_t MailMetaTable::WatchClock(int64_t now) const {
  KVTable values(connection(), "AccountConfig");
  int64_t since = now, seen = 0;
  values.Get("ClockSince", &since);
  values.Get("ClockSeen", &seen);
  const bool has_leapt = seen == 0 || now < seen - kDayMs || now > seen + kFarMs;
  if (has_leapt) since = now;
  // Notes the time at most once a day while the clock is steady. Noted on day 100, a look at day
  // 100.5 writes nothing, one at day 102 moves ClockSeen but keeps ClockSince, and one at day 140
  // starts both anew. When writing fails, the clock counts as steady only from now.
  const bool is_noted = !has_leapt && now < seen + kDayMs;
  return is_noted || (values.Set("ClockSince", since) && values.Set("ClockSeen", now)) ? since : now;
}

// Only what others have sent is a witness, and only by a date on which its sender and its server agree: the rest got
// its dates from this clock.
bool MailMetaTable::IsClockFarAhead() const {
  const int64_t now = platform::NowMs(), since = WatchClock(now);
  // MIN with two arguments works within a row and MAX over the rows: a mail sent at 10 and
  // received at 12 counts as 10. A row with either date NULL drops out, and so does one dated
  // after now.
  const StatementPtr statement = PrepareSelect(
      {"MAX(MIN(OrigDate,ReceivedDate))"},
      "WHERE MIN(OrigDate,ReceivedDate)<=?1 AND Mailbox NOT IN (SELECT Id FROM Mailbox WHERE Type IN (?2,?3,?4))");
  int64_t newest = 0, last_arrival = 0;
  if (!statement || !BindValues(statement.get(), 0, now, entity::kSent, entity::kDrafts, entity::kOutbox) ||
      !ReadFirstValue(statement.get(), &newest)) {
    // When the query fails the clock is taken to be wrong, the answer by which no mail can be
    // called old.
    return true;
  }
  if (now - newest <= kFarMs) return false;
  ReadFirstValue(PrepareSelect({"MAX(LocalReceivedDate)"}, {}).get(), &last_arrival);
  // Say the newest mail is 90 days old and the clock steady for 40. With the last arrival 35 days
  // ago it was merely quiet, and the result is false; with one 10 days ago, a mail has come by
  // this clock bearing a far older date, and it is true.
  return now - std::max(since, last_arrival) <= kFarMs;
}

MailboxTable::MailboxTable(Connection2* connection, entity::AccountKind account_kind)
    : RecordTable(connection, "Mailbox", account_kind, kMailboxColumns) {}

bool MailboxTable::AddServerFlags() {
  if (!Exists() || !Has("ServerFlags")) return true;
  const std::vector<std::string> columns = ReadColumnNames();
  if (std::ranges::find(columns, "ServerFlags") != columns.end()) return true;  // an earlier step made the table
  // The DEFAULT gives the rows already there 0 rather than NULL.
  return AddColumn("ServerFlags INTEGER DEFAULT 0");
}

MailAttachmentTable::MailAttachmentTable(Connection2* connection, entity::AccountKind account_kind)
    : RecordTable(connection, "MailAttachment", account_kind, kAttachmentColumns), account_kind_(account_kind) {}

bool MailAttachmentTable::CreateTable() {
  if (!CreateColumns()) return false;
  CreateIndex({"MailId"});
  return true;
}

// HudgeAttachUrl answers for both columns. It is looked for before the kind is asked, so a table
// that has it passes whatever its kind.
bool MailAttachmentTable::AddHugeAttachmentColumns() {
  if (!Exists()) return true;
  const std::vector<std::string> columns = ReadColumnNames();
  if (std::ranges::find(columns, "HudgeAttachUrl") != columns.end())
    return true;  // webmail had them from the beginning
  return entity::TraitsOf(account_kind_).has_earlier_files && AddColumn("HudgeAttachUrl TEXT") &&
         AddColumn("HudgeAttachExpiredDate INTEGER");
}

MailContentTable::MailContentTable(Connection2* connection, entity::AccountKind account_kind)
    : RecordTable(connection, "MailContent", account_kind, kContentColumns), account_kind_(account_kind) {}

bool MailContentTable::CreateTable() {
  // AddForm is for a table that was there before the column; in a new one it finds Form and does
  // nothing.
  if (!CreateColumns(kContentSchema) || !AddForm()) return false;
  // An index has the schema in its own name.
  connection()->Execute("CREATE INDEX IF NOT EXISTS " + std::string(kContentSchema) + "." + IndexName({"MailId"}) +
                        " ON " + name() + "(MailId)");
  return true;
}

// No step of an upgrade: earlier versions go on reading and writing such a table.
bool MailContentTable::AddForm() {
  const std::vector<std::string> columns = ReadColumnNames();
  // Earlier versions insert rows without naming Form; these get 0 by the DEFAULT.
  return std::ranges::find(columns, "Form") != columns.end() || AddColumn("Form INTEGER DEFAULT 0", kContentSchema);
}

bool MailContentTable::AddCompressType() {
  // The table is looked for in the attached schema, the same one that AddColumn is given below.
  if (!connection()->DoesTableExist(name(), kContentSchema)) return true;
  return entity::TraitsOf(account_kind_).has_earlier_files &&
         AddColumn("CompressType INTEGER DEFAULT 0", kContentSchema);
}

}  // namespace storage
