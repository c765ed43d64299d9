/*
 * Reads from app.db what a relocation needs to know: the account folders, the custom DPI and the
 * chosen skin. Unlike the main storage it neither creates the data folder nor upgrades the
 * database, and it loads no account storages. Open has to succeed before GetRelocationInfo can
 * return anything, and Close releases the providers before their connection. Opening twice or
 * closing twice does no harm.
 */
#include "storage/app/relocation_storage.h"

#include "entity/account_state.h"
#include "platform/base/log.h"
#include "platform/files/files.h"
#include "platform/files/path.h"
#include "shared/json.h"
#include "shared/paths.h"
#include "storage/app/account_meta_provider.h"
#include "storage/app/app_config_provider.h"
#include "storage/app/app_tables.h"

namespace storage {

RelocationStorage::RelocationStorage() = default;
RelocationStorage::~RelocationStorage() = default;

bool RelocationStorage::Open() {
  if (connection_) return true;
  const std::string path = shared::GetPath(shared::paths::FILE_APP_DB);
  if (path.empty()) {
    LOG(ERROR) << "Could not get the app db path";
    return false;
  }
  if (const std::string folder = platform::FolderOf(path); !platform::IsFolder(folder)) {
    LOG(ERROR) << "Directory not exist: " << folder;
    return false;
  }
  connection_ = std::make_unique<Connection2>();
  connection_->set_journal_mode(Connection2::kWal);
  if (OpenConnection(path) && connection_->RunInSavepoint([this] { return InitializeProviders(); })) return true;
  // The connection and perhaps a provider exist by now. Without this, the next Open would see
  // connection_ set and report success.
  Close();
  return false;
}

bool RelocationStorage::OpenConnection(const std::string& path) {
  if (!connection_->Open(path, Connection2::kFail, Connection2::kExisting) ||
      !connection_->SetSynchronous(Connection2::kNormal)) {
    LOG(ERROR) << "Could not open the app db: " << path;
    return false;
  }
  int version = 0;
  if (!connection_->GetUserVersion(&version)) {
    LOG(ERROR) << "Failed to get version: " << path;
    return false;
  }
  // Only the exact version will do, as there are no upgrade steps here. A database at version 1 is
  // refused until the main storage has raised it to 2.
  if (version == kAppDbVersion) return true;
  LOG(ERROR) << "Not support version: " << version;
  return false;
}

bool RelocationStorage::InitializeProviders() {
  app_config_provider_ = std::make_unique<AppConfigProvider>(connection_.get());
  if (!app_config_provider_->Initialize()) return false;
  VLOG(1) << "App config provider initialized";
  account_meta_provider_ = std::make_unique<AccountMetaProvider>(connection_.get());
  if (!account_meta_provider_->Initialize()) return false;
  VLOG(1) << "Account meta provider initialized";
  return true;
}

bool RelocationStorage::GetRelocationInfo(RelocationInfo* info) const {
  std::vector<entity::AccountMeta> accounts;
  if (!connection_ || !account_meta_provider_->ReadAll(&accounts)) return false;
  // Entries are appended to both lists without clearing them, so a record that is used twice would
  // hold the accounts twice. Deactivated accounts are listed with the active ones.
  for (const entity::AccountMeta& account : accounts) {
    (account.valid == entity::kAccountDeleted ? info->deleted_accounts : info->accounts)
        .push_back({account.id, account.data_path});
  }
  // Without stored settings custom_dpi keeps the value the caller gave it.
  if (const std::string settings = app_config_provider_->GetSysSetting(); !settings.empty()) {
    shared::JsonRead(settings).Get("CustomDpi", &info->custom_dpi);
  }
  info->skin = app_config_provider_->GetSelectSkin();
  return true;
}

void RelocationStorage::Close() {
  if (!connection_) return;
  account_meta_provider_.reset();
  app_config_provider_.reset();
  connection_.reset();
  LOG(INFO) << "Relocation storage closed.";
}

}  // namespace storage
