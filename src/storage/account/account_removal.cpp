#include "storage/account/account_removal.h"

#include "entity/account_state.h"
#include "platform/base/ascii.h"
#include "platform/base/log.h"
#include "platform/files/file_lock.h"
#include "platform/files/path.h"
#include "storage/account/account_config_provider.h"
#include "storage/app/account_meta_provider.h"
#include "storage/app/main_storage.h"
#include "storage/base/connection.h"
#include "storage/base/database_files.h"
#include "storage/calendar/calendar_provider.h"
#include "storage/contacts/contacts_storage.h"

namespace storage {

// The account's own row changes last: whoever is interrupted finds the account again and can remove it once more.
bool LogicallyDeleteAccount(int64_t account_id, bool delete_data) {
  MainStorage* main = MainStorage::GetInstance();
  if (!delete_data) {
    AccountConfigProvider* const config = GetAccountConfigProvider(account_id);
    return (!config || config->ForgetLogin()) && main->DeactivateAccount(account_id);
  }
  entity::AccountMeta account;
  account.id = account_id;
  AccountMetaProvider* rows = main->account_meta_provider();
  if (!rows || !rows->ReadById(&account) || account.valid == entity::kAccountDeleted) return false;
  if (!ContactsStorage::GetInstance()->DeleteAccountContacts(account_id)) {
    LOG(ERROR) << "Clean contacts failed. account=" << account_id;
    return false;
  }
  CalendarProvider* calendars = GetCalendarProvider();
  return calendars && calendars->DeleteAccountCalendars(account_id) && main->DeleteAccount(account_id);
}

std::optional<int64_t> CountMails(const std::string& folder) {
  Connection2 connection;
  int64_t count = 0;
  const std::string path = platform::JoinPath(folder, GetDatabaseFileName(Database::kMail));
  if (!connection.Open(path, Connection2::kFail, Connection2::kExisting)) return std::nullopt;
  // What is being written lies in the temporary mailbox, until it is a draft.
  const StatementPtr statement = connection.Prepare(
      "SELECT COUNT(*) FROM MailMeta WHERE Deleted=0 AND Mailbox NOT IN (SELECT Id FROM Mailbox WHERE Type=?)");
  const bool read =
      statement && statement->BindInt64(0, entity::kLocalTemporary) && ReadFirstValue(statement.get(), &count);
  return read ? std::optional(count) : std::nullopt;
}

void ReplaceRemovedAccount(int64_t account_id) {
  AccountMetaProvider* const rows = MainStorage::GetInstance()->account_meta_provider();
  entity::AccountMeta account;
  account.id = account_id;
  if (GetAccountStorage(account_id) || !rows->ReadById(&account)) return;  // it is in use again
  // The data that another client works with are not this one's to delete, later neither.
  const bool in_use = platform::FileLock().TakeFolder(account.data_path) == platform::FileLock::kHeldByOther;
  if (in_use) rows->UpdateDataPath(account_id, "");
  MainStorage::GetInstance()->DeleteAccount(account_id);
}

// Where the user has deleted an account himself there is nothing left to give.
bool GiveOnOfReplacedAccounts() {
  AccountMetaProvider* const provider = MainStorage::GetInstance()->account_meta_provider();
  std::vector<entity::AccountMeta> rows;
  if (!provider || !provider->ReadAll(&rows)) return false;
  const auto give = [](int64_t to, int64_t from) {
    CalendarProvider* const calendars = GetCalendarProvider();
    return ContactsStorage::GetInstance()->GiveTo(to, from) && calendars && calendars->GiveCalendars(to, from);
  };
  return std::ranges::all_of(rows, [&](const entity::AccountMeta& old) {
    const auto next = std::ranges::find_if(rows, [&](const entity::AccountMeta& other) {
      return other.valid == entity::kAccountActive && platform::EqualsIgnoringCase(other.email, old.email);
    });
    return old.valid != entity::kAccountDeleted || next == rows.end() || give(next->id, old.id);
  });
}

}  // namespace storage
