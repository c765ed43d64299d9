/*
 * Opens app.db, builds the providers on its connection and loads a storage for each usable account
 * in the list. A start runs in a fixed order: check for damage, open and upgrade, create the
 * providers, read the accounts, correct folders that have moved, then load. Later changes to an
 * account go to its database row first and to the maps in memory only once that has worked.
 * Everything here hangs on the one connection, so it is closed last.
 */
#include "storage/app/main_storage.h"

#include <algorithm>

#include "entity/account_state.h"
#include "platform/base/ascii.h"
#include "platform/base/log.h"
#include "platform/files/files.h"
#include "platform/files/path.h"
#include "shared/file_util.h"
#include "shared/paths.h"
#include "shared/thread_check.h"
#include "storage/account/account_config_provider.h"
#include "storage/app/account_meta_provider.h"
#include "storage/app/app_config_provider.h"
#include "storage/app/app_tables.h"
#include "storage/app/cloud_row_providers.h"
#include "storage/app/head_portrait_provider.h"
#include "storage/app/stat_provider.h"
#include "storage/base/rescue.h"
#include "storage/calendar/calendar_provider.h"
#include "storage/contacts/contacts_storage.h"
#include "storage/mail/account_storage.h"

namespace storage {
namespace {

constexpr int kCachePages = 250;

// The provider is stored before it is initialized, so after a failure the pointer is still set.
// CloseProviders clears it when the start is given up.
template <class Provider, class... Arguments>
bool Make(std::unique_ptr<Provider>* provider, const char* name, Arguments... arguments) {
  *provider = std::make_unique<Provider>(arguments...);
  if (!(*provider)->Initialize()) return false;
  VLOG(1) << name << " provider initialized";
  return true;
}

// Comparing the cleaned paths also works for folders that do not exist. The second test finds one
// folder that is reached by two different paths.
bool IsSameFolder(const std::string& a, const std::string& b) {
  return platform::CleanPath(a) == platform::CleanPath(b) || platform::IsSameFile(a, b);
}

// Also free of accounts whose folder is missing today: it may come back, and what is deleted later would be both's.
std::string MakeFreeFolder(const std::string& path, const std::vector<entity::AccountMeta>& accounts) {
  std::string folder = shared::MakeUniqueFilePath(path);
  const auto is_taken = [&](const entity::AccountMeta& account) { return IsSameFolder(account.data_path, folder); };
  // A folder missing from the disk looks free to MakeUniqueFilePath, hence the check against the
  // rows. If a row owns "/d/7", then "/d/7_1" is tried next, then "/d/7_2". The lambda holds
  // folder by reference and so tests each new candidate.
  for (int number = 1; std::ranges::any_of(accounts, is_taken); ++number) {
    folder = shared::MakeUniqueFilePath(path + "_" + std::to_string(number));
  }
  return folder;
}

// Contacts and calendars may have survived the list of accounts. A new one must not inherit them.
int64_t GetHighestKnownAccount() {
  // Without a calendar provider its share counts as 0. With contacts up to account 5 and calendars
  // up to 7 the result is 7, which InsertAccount passes on when it asks for a new id.
  CalendarProvider* calendars = GetCalendarProvider();
  return std::max(ContactsStorage::GetInstance()->GetHighestAccountId(),
                  calendars ? calendars->GetHighestAccountId() : 0);
}

}  // namespace

// The map of loaded accounts lives outside this object and is only referred to. It does not vanish
// with the object, so Close has to empty it.
MainStorage::MainStorage() : account_storages_(GetLoadedAccounts()) {}

MainStorage::~MainStorage() {
  Close();
}

MainStorage* MainStorage::GetInstance() {
  shared::CheckThread(shared::QX_DB);
  return platform::Lazy<MainStorage>::Get();
}

bool MainStorage::Initialize() {
  const std::string path = shared::GetPath(shared::paths::FILE_APP_DB);
  if (path.empty()) {
    LOG(ERROR) << "Could not get the app db path";
    return false;
  }
  if (const std::string folder = platform::FolderOf(path); !platform::CreateFolder(folder)) {
    LOG(ERROR) << "Could not create the data dir: " << folder;
    return false;
  }
  std::vector<entity::AccountMeta> accounts;
  // Damage that shows later would only make settings fail, or the start, again and again.
  const bool was_there = platform::PathExists(path);
  if (!RescueIfDamaged(path, {})) return false;
  // Only a file that was there before the check and is gone after it means a lost list. On a first
  // start there was no file, and nothing is searched for.
  const bool list_is_lost = was_there && !platform::PathExists(path);
  // The upgrade comes first, so that the providers and ReadAll meet tables of the current version.
  const auto initialize = [&] {
    return Upgrade(kAppDbVersion, platform::NameOf(path)) && InitializeProviders() &&
           account_meta_provider_->ReadAll(&accounts);
  };
  if (!OpenDatabase(path, kCachePages, initialize)) {
    LOG(ERROR) << "Could not open the app db: " << path;
    // Some providers may already exist when a later one fails, and they point to the connection of
    // this failed attempt.
    CloseProviders();
    return false;
  }
  SetAppConfigProvider(app_config_provider_.get());
  // This corrects the paths in the list itself. Loading first would skip the moved accounts, as
  // their old folders are missing.
  FollowMovedAccounts(&accounts);
  LoadAccounts(accounts);
  if (list_is_lost) RecoverAccounts();
  return true;
}

void MainStorage::Close() {
  if (!connection_) return;
  // Account storages and providers go before the connection, because the providers hold a plain
  // pointer to it.
  account_storages_.clear();
  unloaded_accounts_.clear();
  CloseProviders();
  connection_.reset();
  LOG(INFO) << "Main storage closed.";
}

bool MainStorage::Compact() {
  // In WAL mode VACUUM writes the new pages to the log. The checkpoint moves them into the
  // database file and cuts the log to zero length, so the old content remains in neither. SQLite
  // refuses VACUUM inside an open transaction.
  return connection_ && connection_->Execute("VACUUM") && connection_->Execute("PRAGMA wal_checkpoint(TRUNCATE)");
}

void MainStorage::CloseProviders() {
  // The shared pointer is withdrawn first, so that nobody can fetch a provider that is about to be
  // destroyed.
  SetAppConfigProvider(nullptr);
  head_portrait_provider_.reset();
  stat_provider_.reset();
  account_meta_provider_.reset();
  app_config_provider_.reset();
  signature_provider_.reset();
  custom_template_provider_.reset();
  common_template_provider_.reset();
}

bool MainStorage::InitializeProviders() {
  Connection2* connection = connection_.get();
  return Make(&head_portrait_provider_, "Head portrait", connection) && Make(&stat_provider_, "Stat", connection) &&
         Make(&app_config_provider_, "App config", connection) &&
         Make(&account_meta_provider_, "Account meta", connection) &&
         Make(&signature_provider_, "Signature", connection) &&
         Make(&custom_template_provider_, "MailTemplate custom", connection, 0) &&
         Make(&common_template_provider_, "MailTemplate common", connection, 1);
}

void MainStorage::GetUpgradeFunctions(int version, std::vector<UpgradeFunction>* steps) {
  // Only version 1 has a step, and it leads to 2, the current kAppDbVersion. Raising that constant
  // needs a further step here.
  if (version == 1) steps->push_back([this](int* reached) { return Upgrade20To37(reached); });
}

bool MainStorage::Upgrade20To37(int* version) {
  // The upgrade runs before InitializeProviders, so app_config_provider_ is still null and a
  // temporary provider does the work.
  AppConfigProvider provider(connection_.get());
  if (!provider.Initialize()) {
    LOG(ERROR) << "Upgrade20To37: Initialize AppConfigProvider failed";
    return false;
  }
  if (!provider.Upgrade()) {
    LOG(ERROR) << "Upgrade20To37: AppConfigProvider upgrade failed.";
    return false;
  }
  *version = 2;
  return true;
}

// The user may have brought the whole data folder along from another place. Its accounts are those in it then, also
// when the old ones are still there: another client may work on them. Nor are they this one's to delete.
void MainStorage::FollowMovedAccounts(std::vector<entity::AccountMeta>* accounts) {
  constexpr char kFolderKey[] = "DataFolder";  // where the last start has found this database
  const std::string folder = shared::GetPath(shared::paths::DIR_DATA);
  std::string old_folder;
  app_config_provider_->Get(kFolderKey, &old_folder);
  // If app.db still lies in the old folder, the data was copied and not moved, and the old place
  // may still be in use.
  const bool is_copy = old_folder != folder && platform::PathExists(platform::JoinPath(old_folder, "app.db"));
  for (entity::AccountMeta& account : *accounts) {
    // Only accounts directly below the old folder count. With data moved from "/a" to "/b", the
    // account at "/a/7" is looked for at "/b/7".
    const bool was_inside = old_folder != folder && platform::FolderOf(account.data_path) == old_folder;
    const bool deleted = account.valid == entity::kAccountDeleted;
    // Accounts kept elsewhere stay as they are while their folder exists. If it is missing, a live
    // account is still looked for by folder name in the data folder.
    if (!was_inside && (deleted || platform::PathExists(account.data_path))) continue;
    const std::string inside = platform::JoinPath(folder, platform::NameOf(account.data_path));
    const auto is_taken = [&](const entity::AccountMeta& other) { return IsSameFolder(other.data_path, inside); };
    // A folder of the same name proves nothing, so the address in its own configuration must match
    // the row as well.
    const auto has_come_along = [&] {
      entity::AccountConfig config;
      return platform::IsFolder(inside) && ReadAccount(inside, &config) &&
             platform::EqualsIgnoringCase(config.Email, account.email);
    };
    // The row itself is among those compared, so an account that already points to this path is
    // skipped too.
    if (std::ranges::any_of(*accounts, is_taken)) continue;
    // A live account follows only if its data is really there. A deleted one follows if its folder
    // came along, and after a copy in any case: left on the old path, its row would let the
    // cleaner delete data that belongs to the other place.
    if (deleted ? !is_copy && !platform::PathExists(inside) : !has_come_along()) continue;
    LOG(INFO) << "Account " << account.id << " has moved with the data to " << inside;
    // The list changes only if the row did, so memory and database name the same folder.
    if (account_meta_provider_->UpdateDataPath(account.id, inside)) account.data_path = inside;
  }
  if (old_folder == folder) return;
  if (app_config_provider_->GetDataPath() == old_folder) app_config_provider_->RemoveDataPath();  // for new accounts
  // Written after the accounts are done. A start that is cut short before this still finds the old
  // folder name next time and tries again.
  app_config_provider_->Set(kFolderKey, folder);
}

// Deleted accounts are only noted for the cleaner, and deactivated ones are left out entirely. An
// account that cannot be loaded is logged and skipped, so it does not keep the others from
// starting.
void MainStorage::LoadAccounts(const std::vector<entity::AccountMeta>& accounts) {
  for (const entity::AccountMeta& account : accounts) {
    if (account.valid == entity::kAccountDeleted) {
      unloaded_accounts_[account.id] = account;
    } else if (account.valid == entity::kAccountDeactivated) {
      continue;
    } else if (!platform::PathExists(account.data_path)) {
      // Its disk may not be there today. A new folder in its place would hide the mails.
      LOG(WARNING) << "Account " << account.id << " is not loaded, its folder is missing: " << account.data_path;
    } else if (auto storage = LoadAccount(account)) {
      account_storages_[account.id] = std::move(storage);
    }
  }
  VLOG(1) << account_storages_.size() << " account(s) loaded";
}

// Nothing could be read any more of the old list. What lies in the data folder knows by itself whose it is.
void MainStorage::RecoverAccounts() {
  const std::string data = shared::GetPath(shared::paths::DIR_DATA);
  for (const platform::FileInfo& file : platform::ListFolder(data)) {
    const std::string folder = platform::JoinPath(data, file.name);
    // A folder counts as an account if it contains mail.db. Links are passed over, as they may
    // lead out of the data folder.
    if (file.link || !platform::PathExists(platform::JoinPath(folder, "mail.db"))) continue;
    entity::AccountInfo account;
    AccountStorage* storage = nullptr;
    // The list is read anew for every import. Of two folders with the same address the first is
    // therefore taken, and the second is refused with 1.
    if (ImportAccount(folder, &account, &storage) == 0) LOG(INFO) << "Account recovered from " << folder;
  }
}

std::unique_ptr<AccountStorage> MainStorage::LoadAccount(const entity::AccountMeta& account) {
  auto storage = std::make_unique<AccountStorage>(account.key(), account.data_path);
  if (storage->Initialize()) return storage;
  LOG(ERROR) << "LoadAccount: failed";
  return nullptr;
}

MailTemplateProvider* MainStorage::mail_template_provider(int kind) const {
  if (kind == 0) return custom_template_provider_.get();
  return kind == 1 ? common_template_provider_.get() : nullptr;
}

// The pointers still belong to the map and end with CloseAccountStorage or Close, so they should
// not be kept.
std::vector<AccountStorage*> MainStorage::GetInitializedAccountStorages() const {
  std::vector<AccountStorage*> storages;
  for (const auto& [id, storage] : account_storages_) storages.push_back(storage.get());
  return storages;
}

AccountStorage* MainStorage::AddAccount(entity::AccountInfo* account) {
  if (AccountStorage* storage = GetAccountStorage(account->meta.id)) {
    LOG(WARNING) << "Try to add an existing account: " << account->meta.id;
    return storage;
  }
  std::vector<entity::AccountMeta> rows;
  if (account->meta.data_path.empty() || !connection_ || !account_meta_provider_->ReadAll(&rows)) return nullptr;
  // The free folder is chosen before the insert, since the row stores this path and the storage is
  // created in it.
  account->meta.data_path = MakeFreeFolder(account->meta.data_path, rows);
  // The configuration is saved while the transaction is open, so a failure there also takes back
  // the new row.
  AccountStorage* const added = InsertAccount(&account->meta, [&](AccountStorage* storage) {
    return storage->config_provider()->SaveAccountConfig(account->config);
  });
  // The failed storage was destroyed when InsertAccount returned, so its files are closed by now.
  if (!added) platform::DeletePath(account->meta.data_path, true);  // it was free
  return added;
}

int MainStorage::ImportAccount(const std::string& folder, entity::AccountInfo* account, AccountStorage** storage) {
  *storage = nullptr;
  entity::AccountConfig config;
  std::vector<entity::AccountMeta> rows;
  if (!ReadAccount(folder, &config) || !connection_ || !account_meta_provider_->ReadAll(&rows)) {
    LOG(ERROR) << "ImportAccount: Fail to read account config.";
    return -1;
  }
  for (const entity::AccountMeta& row : rows) {
    // One whose folder is missing may be this very account, moved by the user.
    if (row.valid != entity::kAccountDeleted && platform::EqualsIgnoringCase(row.email, config.Email) &&
        platform::PathExists(row.data_path)) {
      LOG(ERROR) << "ImportAccount: The same email " << row.email;
      account->meta.email = row.email;
      return 1;
    }
    // The folder of a deleted account still waits for the cleaner, which would later remove the
    // data of the imported account.
    if (row.valid == entity::kAccountDeleted && IsSameFolder(row.data_path, folder)) {
      LOG(WARNING) << "ImportAccount: Forbidden load deleted account.";
      return -1;
    }
  }
  entity::AccountMeta meta;
  meta.type = config.Type;
  meta.name = meta.email = config.Email;
  // The folder is used where it lies; nothing is copied.
  meta.data_path = folder;
  *storage = InsertAccount(&meta, [](AccountStorage*) { return true; });
  if (!*storage) return -1;
  *account = {meta, config};
  return 0;
}

AccountStorage* MainStorage::InsertAccount(entity::AccountMeta* account,
                                           const std::function<bool(AccountStorage*)>& prepare) {
  std::unique_ptr<AccountStorage> storage;
  const int64_t old_id = account->id;
  // The insert has to come first because the storage is built with the new id. The storage is
  // declared outside so that it outlives the transaction, and it enters the map only after the
  // commit.
  const bool inserted = ExecuteInTransaction([&] {
    if (!account_meta_provider_->Insert(account, GetHighestKnownAccount())) return false;
    storage = LoadAccount(*account);
    return storage && prepare(storage.get());
  });
  if (!inserted) {
    // The insert may already have set an id whose row has been rolled back.
    account->id = old_id;
    return nullptr;
  }
  return (account_storages_[account->id] = std::move(storage)).get();
}

bool MainStorage::ActivateAccount(int64_t account_id) {
  entity::AccountMeta account;
  account.id = account_id;
  // An account that is already loaded is refused. One that is marked active but could not be
  // loaded at the start may be tried again here.
  if (!account_meta_provider_ || !account_meta_provider_->ReadById(&account) ||
      account.valid == entity::kAccountDeleted || GetAccountStorage(account_id) ||
      !platform::PathExists(account.data_path)) {
    return false;
  }
  // The storage is opened before the state is written, so an account that does not open keeps its
  // old state.
  auto storage = LoadAccount(account);
  if (!storage || !account_meta_provider_->UpdateValid(account_id, entity::kAccountActive)) return false;
  account_storages_[account_id] = std::move(storage);
  return true;
}

bool MainStorage::DeactivateAccount(int64_t account_id) {
  return RemoveAccount(account_id, entity::kAccountDeactivated);
}

bool MainStorage::DeleteAccount(int64_t account_id) {
  return RemoveAccount(account_id, entity::kAccountDeleted);
}

bool MainStorage::RemoveAccount(int64_t account_id, int state) {
  entity::AccountMeta account;
  account.id = account_id;
  if (!account_meta_provider_ || !account_meta_provider_->ReadById(&account)) return false;
  // Deletion is final: no later call brings the account back or turns it into a deactivated one.
  // Repeating the current state also returns false.
  if (account.valid == entity::kAccountDeleted || account.valid == state) return false;
  // If the row cannot be written, the account stays loaded and nothing in memory has changed.
  if (!account_meta_provider_->UpdateValid(account_id, state)) return false;
  // This lets the cleaner find the account without a restart; otherwise only LoadAccounts fills
  // the map.
  if (state == entity::kAccountDeleted) unloaded_accounts_[account_id] = account;
  CloseAccountStorage(account_id);
  return true;
}

void MainStorage::CloseAccountStorage(int64_t account_id) {
  // Destroys the storage but leaves the row alone, so the account is loaded again at the next
  // start if it is still active. An id that is not loaded is ignored.
  account_storages_.erase(account_id);
}

AccountConfigProvider* GetAccountConfigProvider(int64_t account_id) {
  const AccountStorage* storage = GetAccountStorage(account_id);
  return storage ? storage->config_provider() : nullptr;
}

StatProvider* GetStatProvider() {
  return MainStorage::GetInstance()->stat_provider();
}

}  // namespace storage
