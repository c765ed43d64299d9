/*
 * Stores the mailboxes of one account, and beside them, by mailbox id, the status last agreed on,
 * folder changes begun but not ended, and folders marked as unwanted. Initialize makes the tables
 * and comes before the other calls, except that Upgrade works on a mailbox table of an earlier
 * version. Single fields are written through Update, which finds the row by its id. Deleting,
 * renaming or moving a mailbox also removes its unwanted mark.
 */
#include "storage/mail/mailbox_provider.h"

#include "entity/account_traits.h"
#include "entity/remind_state.h"
#include "storage/mail/account_storage.h"
#include "storage/mail/local_mailboxes.h"
#include "storage/mail/mail_tables.h"
#include "storage/mail/queue_tables.h"

namespace storage {

MailboxProvider::MailboxProvider(entity::AccountKey account, Connection2* connection)
    : account_(account),
      table_(std::make_unique<MailboxTable>(connection, account.kind)),
      agreed_(std::make_unique<AgreedStatusTable>(connection)),
      begun_changes_(std::make_unique<BegunFolderChangeTable>(connection)),
      unwanted_(std::make_unique<UnwantedFolderTable>(connection)) {}

MailboxProvider::~MailboxProvider() = default;

bool MailboxProvider::Initialize() {
  // Only kinds whose ids count per folder get the table of agreed status here.
  const bool follows_status = entity::TraitsOf(account_.kind).ids_count_per_folder;
  return table_->CreateTable() && begun_changes_->CreateTable() && unwanted_->CreateTable() &&
         (!follows_status || agreed_->CreateTable());
}

MailboxProvider* GetMailboxProvider(int64_t account_id) {
  const AccountStorage* storage = GetAccountStorage(account_id);
  return storage ? storage->mailbox_provider() : nullptr;
}

// Adds the local recycle bin to a table of an earlier version. By kReplace a second run puts the
// same row in place of the first.
bool MailboxProvider::Upgrade() {
  const entity::Mailboxes mailboxes = MakeDefaultMailboxes(account_);
  const auto bin = std::ranges::find(mailboxes, entity::kLocalRecycleBin, &entity::Mailbox::Type);
  // The columns behind these come with a later step.
  constexpr size_t kFirstColumns = 8;
  Columns columns = table_->columns();
  // For IMAP this ends at Selectable and leaves out UidValid and ServerFlags. BindRecord below is
  // given the same number, so that values and parameters match.
  if (columns.size() > kFirstColumns) columns.resize(kFirstColumns);
  const StatementPtr statement = table_->PrepareInsert(columns, InsertMode::kReplace);
  return bin != mailboxes.end() && statement && table_->BindRecord(statement.get(), *bin, 0, columns.size()) &&
         statement->Run();
}

// The account is not in the table, so it is filled in here; functions that tell local mailboxes by
// id need it.
void MailboxProvider::ReadMailboxRow(const Statement& statement, entity::Mailbox* mailbox) const {
  table_->ReadRecord(statement, mailbox);
  mailbox->account_id = account_.id;
  mailbox->account_kind = account_.kind;
}

// Gives all or nothing: rows read before a failure are dropped. False also means that the table
// has no mailboxes.
bool MailboxProvider::ReadMailboxes(entity::Mailboxes* mailboxes) {
  mailboxes->clear();
  const StatementPtr statement = table_->PrepareSelectRecords({});
  const bool read =
      ReadRows(statement.get(), [&](const Statement& row) { ReadMailboxRow(row, &mailboxes->emplace_back()); });
  if (!read) mailboxes->clear();
  return !mailboxes->empty();
}

bool MailboxProvider::GetMailbox(const std::string& id, entity::Mailbox* mailbox) {
  // Set before the search, so the id is there even when the result is false; the other members
  // then stay as they were.
  mailbox->Id = id;
  const StatementUse statement = by_id_.Use([this] { return table_->PrepareSelectRecords(table_->WhereKey()); });
  if (!statement || !statement->BindText(0, id) || !statement->Step()) return false;
  ReadMailboxRow(*statement, mailbox);
  return true;
}

bool MailboxProvider::HasMailbox(const std::string& id) {
  const StatementPtr statement = table_->PrepareSelectByKey({"Id"});
  return !id.empty() && statement && statement->BindText(0, id) && statement->Step();
}

bool MailboxProvider::InsertMailbox(const entity::Mailbox& mailbox) {
  const StatementPtr statement = table_->PrepareInsertRecord(InsertMode::kReplace);
  return statement && table_->BindRecord(statement.get(), mailbox) && statement->Run();
}

// The mark goes only after the row has been deleted; if that fails, it stays.
bool MailboxProvider::DeleteMailbox(const std::string& id) {
  return table_->DeleteByKey(id) && SetUnwanted(id, false);
}

template <class... T>
bool MailboxProvider::Update(const Columns& columns, const std::string& id, const T&... values) {
  // The id is bound last because the key's parameter follows those of the columns. Values must
  // come in the order of `columns`: Update({"Id", "Parent"}, old_id, new_id, new_parent) binds
  // new_id, new_parent, old_id.
  return RunWith(table_->PrepareUpdateByKey(columns).get(), values..., id);
}

bool MailboxProvider::UpdateDisplayName(const std::string& id, const std::string& name) {
  return Update({"DisplayName"}, id, name) && SetUnwanted(id, false);
}

bool MailboxProvider::UpdateMailboxPath(const std::string& old_id, const std::string& new_id,
                                        const std::string& new_parent, const std::string& display_name) {
  // The mark is kept under the old id, which no longer names this mailbox after the update.
  if (!SetUnwanted(old_id, false)) return false;
  // An empty name means that the mailbox keeps the one it has.
  if (display_name.empty()) return Update({"Id", "Parent"}, old_id, new_id, new_parent);
  return Update({"Id", "Parent", "DisplayName"}, old_id, new_id, new_parent, display_name);
}

bool MailboxProvider::UpdateSyncState(const std::string& id, uint8_t state) {
  return Update({"SyncState"}, id, state);
}

bool MailboxProvider::SetRemind(const std::string& id, bool on) {
  return Update({"Remind"}, id, on ? entity::kRemindOn : entity::kRemindOff);
}

bool MailboxProvider::UpdateImapState(const std::string& id, int32_t type, bool selectable) {
  const StatementUse statement = imap_state_.Use([this] { return table_->PrepareUpdateByKey({"Type", "Selectable"}); });
  return RunWith(statement.get(), type, selectable, id);
}

bool MailboxProvider::GetUidValidity(const std::string& id, uint32_t* value) {
  const StatementUse statement = uid_validity_.Use([this] { return table_->PrepareSelectByKey({"UidValid"}); });
  return statement && statement->BindText(0, id) && ReadFirstValue(statement.get(), value);
}

bool MailboxProvider::SetUidValidity(const std::string& id, uint32_t value) {
  return Update({"UidValid"}, id, value);
}

// Reset first, so for a mailbox without a row the caller sees the defaults and nothing from an
// earlier call.
bool MailboxProvider::GetAgreedStatus(const std::string& id, AgreedStatus* agreed) {
  *agreed = {};
  const StatementPtr statement =
      agreed_->PrepareSelectByKey({"UidValid", "UidNext", "Messages", "Unseen", "Change", "Complete"});
  return statement && statement->BindText(0, id) && ReadRows(statement.get(), [&](const Statement& row) {
           entity::FolderStatus& status = agreed->status;
           // Reads by position: the order must be that of the columns selected above.
           ReadColumns(row, 0, &status.uid_validity, &status.uid_next, &status.messages, &status.unseen, &status.change,
                       &agreed->complete);
         });
}

// Replaces the whole row, so the caller must fill in every member; one left at its default
// overwrites what was stored.
bool MailboxProvider::SetAgreedStatus(const std::string& id, const AgreedStatus& agreed) {
  const StatementPtr statement = agreed_->PrepareInsert(
      {"Mailbox", "UidValid", "UidNext", "Messages", "Unseen", "Change", "Complete"}, InsertMode::kReplace);
  const entity::FolderStatus& status = agreed.status;
  return RunWith(statement.get(), id, status.uid_validity, status.uid_next, status.messages, status.unseen,
                 status.change, agreed.complete);
}

// Keeps one change per mailbox: a second one begun before EndFolderChange takes the place of the
// first.
bool MailboxProvider::BeginFolderChange(const BegunFolderChange& change) {
  const StatementPtr statement =
      begun_changes_->PrepareInsert({"Mailbox", "Target", "Delimiter"}, InsertMode::kReplace);
  return RunWith(statement.get(), change.mailbox, change.target, change.delimiter);
}

bool MailboxProvider::EndFolderChange(const std::string& id) {
  return begun_changes_->DeleteByKey(id);
}

// Lists what was begun and never ended, such as a change during which the program stopped.
bool MailboxProvider::GetBegunFolderChanges(std::vector<BegunFolderChange>* changes) {
  changes->clear();
  const StatementPtr statement = begun_changes_->PrepareSelect({"Mailbox", "Target", "Delimiter"});
  return ReadRows(statement.get(), [&](const Statement& row) {
    BegunFolderChange& change = changes->emplace_back();
    ReadColumns(row, 0, &change.mailbox, &change.target, &change.delimiter);
  });
}

// The row itself is the mark. Setting it twice leaves one row, and taking it away deletes the row.
bool MailboxProvider::SetUnwanted(const std::string& id, bool unwanted) {
  if (!unwanted) return unwanted_->DeleteByKey(id);
  return RunWith(unwanted_->PrepareInsert({"Mailbox"}, InsertMode::kReplace).get(), id);
}

bool MailboxProvider::GetUnwanted(std::vector<std::string>* ids) {
  ids->clear();
  const StatementPtr statement = unwanted_->PrepareSelect({"Mailbox"});
  return ReadRows(statement.get(), [&](const Statement& row) { ReadColumns(row, 0, &ids->emplace_back()); });
}

bool MailboxProvider::GetActiveSyncKey(const std::string& id, std::string* key) {
  const StatementUse statement = sync_key_.Use([this] { return table_->PrepareSelectByKey({"ActiveSyncKey"}); });
  return statement && statement->BindText(0, id) && ReadFirstValue(statement.get(), key);
}

bool MailboxProvider::UpdateActiveSyncKey(const std::string& id, const std::string& key) {
  return Update({"ActiveSyncKey"}, id, key);
}

}  // namespace storage
