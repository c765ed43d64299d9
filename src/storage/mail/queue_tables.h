#pragma once

#include <cstdint>
#include <vector>

#include "entity/mailbox.h"
#include "storage/base/record_table.h"
#include "storage/mail/calendar_reply_provider.h"

namespace storage {

// The smaller tables of mail.db: queues of pending work, properties of mails, answers to meetings, ids on the server.

class AutomatorTable final : public RecordTable<entity::Automator> {
 public:
  AutomatorTable(Connection2* connection, entity::AccountKind account_kind);
  bool CreateTable() override;
};

// The mails on which rules have acted. It outlasts their rows.
class RuledMailTable final : public Table {
 public:
  explicit RuledMailTable(Connection2* connection) : Table(connection, "RuledMail") {}
  bool CreateTable() override;
};

class SyncTable final : public RecordTable<entity::SyncInfo> {
 public:
  SyncTable(Connection2* connection, entity::AccountKind account_kind);
  bool CreateTable() override;
};

// For each queued move that was begun on an IMAP server: how far the UIDs of its target had come before.
class BegunMoveTable final : public Table {
 public:
  explicit BegunMoveTable(Connection2* connection) : Table(connection, "BegunMove") {}
  bool CreateTable() override;
};

// With which answer of an IMAP server to STATUS each folder was found to agree with it. Its row is only a hint: without
// one the folder is compared anew.
class AgreedStatusTable final : public SchemaTable {
 public:
  explicit AgreedStatusTable(Connection2* connection) : SchemaTable(connection, "AgreedStatus", "Mailbox") {}
  bool CreateTable() override;
};

// What the server was asked to do to folders, until its answer is stored.
class BegunFolderChangeTable final : public SchemaTable {
 public:
  explicit BegunFolderChangeTable(Connection2* connection) : SchemaTable(connection, "BegunFolderChange", "Mailbox") {}
  bool CreateTable() override;
};

// Folders that the user has deleted, until he has been answered.
class UnwantedFolderTable final : public SchemaTable {
 public:
  explicit UnwantedFolderTable(Connection2* connection) : SchemaTable(connection, "UnwantedFolder", "Mailbox") {}
  bool CreateTable() override;
};

// What the full-text index has yet to learn. A mail has one entry at most: the last one counts.
class SearchSyncTable final : public SchemaTable {
 public:
  enum Type { kIndex = 1, kRemove = 2 };
  struct Entry {
    int64_t LocalId = 0;
    int32_t Type = 0;
  };

  explicit SearchSyncTable(Connection2* connection) : SchemaTable(connection, "SearchSync", "LocalId") {}
  bool CreateTable() override;
  // Every mail that a table names in a column. Both are names of the program.
  bool QueueFromQuery(const std::string& source_table, const std::string& column, int type);
  bool Queue(int64_t mail_id, int type);
  bool ReadBatch(int limit, std::vector<Entry>* entries);  // by id; true when there are any
  int64_t Count();
  int GetType(int64_t mail_id);  // 0: not queued

 private:
  KeptStatement queue_, batch_, count_, type_;
};

class ScheduleMailTable final : public Table {
 public:
  explicit ScheduleMailTable(Connection2* connection) : Table(connection, "ScheduleMail") {}
  bool CreateTable() override;
};

// Its rows go with their mail.
class MailPropertyTable final : public SchemaTable {
 public:
  explicit MailPropertyTable(Connection2* connection) : SchemaTable(connection, "MailProperty", "PropertyId") {}
  bool CreateTable() override;
};

// Whom mails that go to each recipient separately have reached.
class ReachedRecipientTable final : public Table {
 public:
  explicit ReachedRecipientTable(Connection2* connection) : Table(connection, "ReachedRecipient") {}
  bool CreateTable() override;
};

// The old mails that imports have looked at, each with the first import that did. It outlasts their rows.
class ImportedMailTable final : public Table {
 public:
  explicit ImportedMailTable(Connection2* connection) : Table(connection, "ImportedMail") {}
  bool CreateTable() override;
};

class CalendarReplyTable final : public RecordTable<CalendarReply> {
 public:
  CalendarReplyTable(Connection2* connection, entity::AccountKind account_kind);
  bool CreateTable() override;
  bool AddReply(const CalendarReply& reply);
  bool HasReply(const CalendarReply& reply, bool* found);  // one from the same person that is not older
};

class MeetingStatTable final : public RecordTable<MeetingStat> {
 public:
  MeetingStatTable(Connection2* connection, entity::AccountKind account_kind);
  bool CreateTable() override;
  bool GetStat(const std::string& uid, MeetingStat* stat);  // true also when there is none: then it stays as it was
  bool SetStat(const MeetingStat& stat);
};

class RoravUidTable final : public SchemaTable {
 public:
  explicit RoravUidTable(Connection2* connection) : SchemaTable(connection, "WebmailUID", "Uid") {}
  bool CreateTable() override;
};

class PopUidTable final : public SchemaTable {
 public:
  explicit PopUidTable(Connection2* connection) : SchemaTable(connection, "pop_uid_table", "uid") {}
  bool CreateTable() override;
};

}  // namespace storage
