/*
 * Reads and writes the attachment rows of one account and turns them into objects of the fitting
 * class. Reads go through ReadAttachment, which picks the class by the stored type and corrects
 * the local path in memory. Changes of several rows run in a savepoint, so they happen together or
 * not at all, and the objects or lists of the caller are brought in line with that outcome. The
 * free functions at the end find the loaded account first and then use its provider. Files are
 * handled elsewhere: callers learn from DeleteOthers which have to go.
 */
#include "storage/mail/attachment_provider.h"

#include "entity/part_kinds.h"
#include "platform/files/files.h"
#include "storage/account/vfs.h"
#include "storage/base/for_each.h"
#include "storage/mail/account_storage.h"
#include "storage/mail/attachment_files.h"
#include "storage/mail/mail_tables.h"

namespace storage {
namespace {

// Position of AttachmentType in the rows of PrepareSelectRecords. It has to follow the column
// order of the table, because ReadAttachment needs the type before there is an object to read
// into.
constexpr int kTypeColumn = 2;

// Rows name whole paths, and the folder of the account may have been elsewhere when they were written.
void FollowMovedAccount(entity::MailAttachment* attachment) {
  // Of an account that is not loaded, the path stays as the row has it.
  const AccountStorage* const storage = GetAccountStorage(attachment->account_id);
  if (!storage) return;
  std::string path = storage->vfs()->PathOf(attachment->LocalId);
  // The new path counts only if a file is there; otherwise the stored one is kept. The row itself
  // is not written.
  if (path != attachment->LocalPath && platform::PathExists(path)) attachment->LocalPath = std::move(path);
}

}  // namespace

AttachmentProvider::AttachmentProvider(entity::AccountKey account, Connection2* connection)
    : account_(account),
      connection_(connection),
      table_(std::make_unique<MailAttachmentTable>(connection, account.kind)) {}

AttachmentProvider::~AttachmentProvider() = default;

bool AttachmentProvider::Initialize() {
  return table_->CreateTable();
}

// The class must be chosen first, since ReadRecord fills an object that exists already. Huge
// attachments get the same class in all kinds of account, the others one that depends on the kind.
// Only the latter have their path adjusted, and only if they have one.
entity::MailAttachmentPtr AttachmentProvider::ReadAttachment(const Statement& row) const {
  entity::MailAttachmentPtr attachment;
  if (row.GetInt64(kTypeColumn) == entity::kHugeFile) {
    attachment = std::make_shared<entity::HugeMailAttachment>();
  } else {
    attachment = entity::CreateMailAttachmentForAccountType(account_.kind);
  }
  table_->ReadRecord(row, attachment.get());
  attachment->account_id = account_.id;
  if (!attachment->IsHuge() && !attachment->LocalPath.empty()) FollowMovedAccount(attachment.get());
  return attachment;
}

bool AttachmentProvider::GetAttachmentsByMailId(int64_t mail_id, std::vector<entity::MailAttachmentPtr>* attachments,
                                                std::vector<entity::MailAttachmentPtr>* huge_attachments) {
  attachments->clear();
  huge_attachments->clear();
  const StatementPtr statement = table_->PrepareSelectRecords("WHERE MailId=? ORDER BY LocalId");
  const bool read =
      statement && statement->BindInt64(0, mail_id) && ReadRows(statement.get(), [&](const Statement& row) {
        entity::MailAttachmentPtr attachment = ReadAttachment(row);
        (attachment->IsHuge() ? huge_attachments : attachments)->push_back(std::move(attachment));
      });
  if (!read) {
    // Rows read before the failure are dropped, so that a caller does not take a part for the
    // whole.
    attachments->clear();
    huge_attachments->clear();
  }
  return read;
}

// Null means either that there is no such row or that reading failed; IsDeleted tells these apart.
entity::MailAttachmentPtr AttachmentProvider::LoadAttachments(int64_t attachment_id) {
  const StatementPtr statement = table_->PrepareSelectRecords(table_->WhereKey());
  return statement && statement->BindInt64(0, attachment_id) && statement->Step() ? ReadAttachment(*statement)
                                                                                  : nullptr;
}

bool AttachmentProvider::IsDeleted(int64_t attachment_id) {
  const StatementPtr statement = table_->PrepareSelectByKey({"1"});
  // Step gives false both at the end of the rows and on an error, so ok() has to confirm that the
  // row is really missing. Files are deleted on this answer.
  return statement && statement->BindInt64(0, attachment_id) && !statement->Step() && statement->ok();
}

bool AttachmentProvider::InsertAttachments(const std::vector<entity::MailAttachmentPtr>& attachments) {
  std::vector<entity::MailAttachment*> inserted;
  const StatementPtr statement = table_->PrepareInsertRecord();
  const auto insert = [&](const entity::MailAttachmentPtr& attachment) {
    if (!table_->BindRecord(statement.get(), *attachment) || !statement->Run()) return false;
    // The id has to be taken before the next insert replaces it.
    attachment->LocalId = connection_->last_insert_id();
    attachment->account_id = account_.id;
    inserted.push_back(attachment.get());
    return true;
  };
  if (ForEachInSavepoint(connection_, statement.get(), attachments, insert)) return true;
  // The savepoint has undone these rows, so their ids would point at nothing or, later, at other
  // rows.
  for (entity::MailAttachment* attachment : inserted) attachment->LocalId = 0;
  return false;
}

bool AttachmentProvider::InsertHugeAttachments(const std::vector<entity::MailAttachmentPtr>& attachments) {
  // The stored type is what makes ReadAttachment create a HugeMailAttachment again. It stays set
  // in the objects even if inserting fails.
  for (const entity::MailAttachmentPtr& attachment : attachments) attachment->AttachmentType = entity::kHugeFile;
  return InsertAttachments(attachments);
}

bool AttachmentProvider::UpdateAttachment(const entity::MailAttachment& attachment) {
  const auto& columns = table_->columns();
  // The key is the first column and is not among those set. With 10 columns, the other 9 take the
  // parameters 0 to 8, and LocalId in the WHERE clause is parameter 9, which is columns.size() -
  // 1.
  const StatementPtr statement = table_->PrepareUpdateByKey(Columns(columns.begin() + 1, columns.end()));
  return statement && table_->BindRecord(statement.get(), attachment, 1) &&
         statement->BindInt64(static_cast<int>(columns.size()) - 1, attachment.LocalId) && statement->Run();
}

// Collects the ids first and deletes afterwards, so no row goes while the query still runs. Of the
// rows 4, 5 and 6 with 5 kept, `deleted` gets 4 and 6; an empty `kept` deletes all. After false
// the list may be filled although the rows are still there, so it must not be used.
bool AttachmentProvider::DeleteOthers(int64_t mail_id, const std::set<int64_t>& kept, std::vector<int64_t>* deleted) {
  deleted->clear();
  const StatementPtr select = table_->PrepareSelect({"LocalId"}, "WHERE MailId=?");
  if (!select || !select->BindInt64(0, mail_id) || !ReadRows(select.get(), [&](const Statement& row) {
        if (!kept.contains(row.GetInt64(0))) deleted->push_back(row.GetInt64(0));
      })) {
    return false;
  }
  const StatementPtr statement = table_->PrepareDeleteByKey();
  return ForEachInSavepoint(connection_, statement.get(), *deleted,
                            [&](int64_t id) { return RunWith(statement.get(), id); });
}

bool AttachmentProvider::KeepMailsWithMissingInline(std::set<int64_t>* mail_ids) {
  const StatementPtr statement =
      table_->PrepareSelect({"1"}, "WHERE MailId=? AND AttachmentType=1 AND IFNULL(LocalPath,'')='' LIMIT 1");
  std::set<int64_t> missing;
  const bool read = ForEachInSavepoint(connection_, statement.get(), *mail_ids, [&](int64_t id) {
    if (!statement->BindInt64(0, id)) return false;
    // Ids come from a sorted set, so the end is the right hint for inserting.
    if (statement->Step()) missing.insert(missing.end(), id);
    return statement->ok();
  });
  // The caller's set is replaced only when all mails could be read; after a failure it is
  // unchanged.
  if (read) *mail_ids = std::move(missing);
  return read;
}

entity::MailAttachmentPtr GetMailAttachments(int64_t account_id, int64_t attachment_id) {
  const AccountStorage* storage = GetAccountStorage(account_id);
  return storage ? storage->attachment_provider()->LoadAttachments(attachment_id) : nullptr;
}

bool FilterMailsWithMissingInline(int64_t account_id, std::set<int64_t>* mail_ids) {
  const AccountStorage* storage = GetAccountStorage(account_id);
  return storage && storage->attachment_provider()->KeepMailsWithMissingInline(mail_ids);
}

bool SetAttachmentLocalPath(int64_t account_id, int64_t attachment_id, const std::string& path) {
  AccountStorage* storage = GetAccountStorage(account_id);
  const entity::MailAttachmentPtr attachment = GetMailAttachments(account_id, attachment_id);
  // An attachment can be found only through a loaded account, so `storage` is not null here.
  // TakeOverFile must come first, as it sets the path and sizes that UpdateAttachment writes.
  return attachment && storage->ExecuteInTransaction([&] {
    return TakeOverFile(storage, path, FileTransfer::kMove, attachment.get()) &&
           storage->attachment_provider()->UpdateAttachment(*attachment);
  });
}

}  // namespace storage
