#pragma once

#include "entity/mail_attachment.h"
#include "entity/mail_content.h"
#include "entity/mail_meta.h"
#include "entity/mailbox.h"
#include "storage/base/record_table.h"

namespace storage {

// The tables of mails and mailboxes. The functions with Add and Drop bring files of earlier versions up to date; they
// succeed without doing anything when the table is missing: it will be made whole. Accounts of kind 4 came with
// version 4, so older steps refuse them.

class MailMetaTable final : public RecordTable<entity::MailMeta> {
 public:
  MailMetaTable(Connection2* connection, entity::AccountKind account_kind);
  bool CreateTable() override;
  // Queries name them.
  std::string ImportedIndexName() const {
    return IndexName({"Imported"});
  }  // only where mails of the earlier product may be
  std::string UnreadIndexName() const { return IndexName({"Mailbox", "Unread", "Deleted"}); }
  std::string NoSummaryIndexName() const { return IndexName({"Mailbox", "Summary"}); }

  bool AddImportColumns();
  bool AddShowOneRcpt();
  bool AddHasCalendar();
  bool AddIsPromotion();
  bool AddSentId();
  bool DropImportedIndex();
  bool AddLocalReceivedDate();

  // Of the newest mail: then it cannot tell what is old. An account may get none for long, so a clock is right, too,
  // that has gone on steadily for a month in which nothing came.
  bool IsClockFarAhead() const;

 private:
  int64_t WatchClock(int64_t now) const;  // since when it has not leapt
  const entity::AccountKind account_kind_;
};

class MailboxTable final : public RecordTable<entity::Mailbox> {
 public:
  MailboxTable(Connection2* connection, entity::AccountKind account_kind);
  bool CreateTable() override { return CreateColumns(); }
  bool AddServerFlags();
};

class MailAttachmentTable final : public RecordTable<entity::MailAttachment> {
 public:
  MailAttachmentTable(Connection2* connection, entity::AccountKind account_kind);
  bool CreateTable() override;
  bool AddHugeAttachmentColumns();

 private:
  const entity::AccountKind account_kind_;
};

// Lies in the attached content.db. Statements find it by its plain name, because mail.db has no such table.
class MailContentTable final : public RecordTable<entity::MailContent> {
 public:
  MailContentTable(Connection2* connection, entity::AccountKind account_kind);
  bool CreateTable() override;
  bool AddCompressType();

 private:
  bool AddForm();

  const entity::AccountKind account_kind_;
};

}  // namespace storage
