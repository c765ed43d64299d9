#include "engine/accounts/account_life_span.h"

#include "engine/accounts/account_loading.h"
#include "engine/accounts/account_servers.h"
#include "engine/rules/automator_cache.h"
#include "engine/rules/filter_manager.h"
#include "engine/sending/schedule_mail_checker.h"
#include "entity/account_state.h"
#include "model/cache/account_cloud_cache.h"
#include "model/cache/accounts.h"
#include "model/cache/app_cloud_cache.h"
#include "model/cache/cache_manager.h"
#include "model/lookup/contact_order.h"
#include "model/lookup/mailbox_cache_util.h"
#include "model/lookup/session_info.h"
#include "model/notify/notification_center.h"
#include "model/settings/config_service_manager.h"
#include "model/settings/services.h"
#include "platform/base/log.h"
#include "platform/files/file_lock.h"
#include "protocol/base/session_manager.h"
#include "shared/thread_manager.h"
#include "storage/account/account_config_provider.h"
#include "storage/account/account_removal.h"
#include "storage/account/cleaners.h"
#include "storage/app/account_meta_provider.h"
#include "storage/app/main_storage.h"
#include "storage/mail/account_storage.h"
#include "storage/mail/mailbox_provider.h"
#include "storage/mail/sent_mail.h"
#include "storage/mail/sync_cache.h"
#include "storage/search/search_storage.h"

namespace qx {
namespace {

using storage::MainStorage;
struct LoadedContext : AccountContext {
  entity::Mailboxes mailboxes;  // its server may not answer
};
using ContextPtr = std::shared_ptr<LoadedContext>;

constexpr int64_t kCleanerDelayMs = 10000;  // whatever still reads the account's files has ended by then
constexpr int64_t kConvertContactsDelayMs = 15000;

struct Import {
  int result = AccountLifeSpan::kImportFailed;
  std::string email;
  ContextPtr context;  // null: not imported
};

ContextPtr PrepareContextOnDBThread(storage::AccountStorage* storage, const entity::AccountMeta& account) {
  auto context = std::make_shared<LoadedContext>();
  if (!PrepareAccountOnDBThread(*storage, account, context.get())) return nullptr;
  storage->mailbox_provider()->ReadMailboxes(&context->mailboxes);
  storage::SettleOutgoingMails(storage);
  // Who took the account away has given them up, and where its files were before they may have left since.
  for (const storage::FailedMail& mail : storage::FindWaitingMails(storage)) storage::LeaveToUser(storage, mail.id);
  storage->sync_provider()->PublishAll();
  return context;
}

bool ReadRow(int64_t account_id, entity::AccountMeta* account) {
  storage::AccountMetaProvider* rows = MainStorage::GetInstance()->account_meta_provider();
  account->id = account_id;
  return rows && rows->ReadById(account);
}

std::shared_ptr<const entity::AccountConfig> ReadDeactivatedOnDBThread(int64_t account_id) {
  entity::AccountMeta account;
  const auto config = std::make_shared<entity::AccountConfig>();
  return ReadRow(account_id, &account) && storage::ReadAccount(account.data_path, config.get()) ? config : nullptr;
}

std::optional<int64_t> CountMailsOnDBThread(int64_t account_id) {
  entity::AccountMeta account;
  return ReadRow(account_id, &account) ? storage::CountMails(account.data_path) : std::nullopt;
}

ContextPtr ActivateAccountOnDBThread(int64_t account_id, const entity::AccountConfig* login) {
  MainStorage* main = MainStorage::GetInstance();
  if (!main->ActivateAccount(account_id)) return nullptr;
  entity::AccountMeta account;
  account.id = account_id;
  ContextPtr context;
  if (login && !(WriteAccountServers(account_id, *login) &&
                 storage::GetAccountConfigProvider(account_id)->SetAuthentication(true))) {
    LOG(ERROR) << "The login of an account is not stored: " << account_id;
  } else if (main->account_meta_provider()->ReadById(&account)) {
    context = PrepareContextOnDBThread(storage::GetAccountStorage(account_id), account);
  } else {
    LOG(ERROR) << "Prepare account meta failure " << account_id;
  }
  if (!context) main->DeactivateAccount(account_id);
  return context;
}

Import ImportAccountOnDBThread(const std::string& folder) {
  MainStorage* main = MainStorage::GetInstance();
  entity::AccountInfo account;
  storage::AccountStorage* storage = nullptr;
  Import import;
  if (storage::IsInThrowawayFolder(folder)) {
    LOG(ERROR) << "An account would not last in a temporary folder: " << folder;
    return import;
  }
  import.result = main->ImportAccount(folder, &account, &storage);
  import.email = account.meta.email;
  if (import.result != AccountLifeSpan::kImported) return import;
  import.context = PrepareContextOnDBThread(storage, account.meta);
  if (!import.context) {
    // Without its row the folder is the user's again, and can be imported later.
    main->CloseAccountStorage(account.meta.id);
    main->account_meta_provider()->DeleteById(account.meta.id);
    import.result = AccountLifeSpan::kImportFailed;
  }
  return import;
}

void AccountLoadedOnUIThread(const LoadedContext& context) {
  const entity::AccountMeta& account = context.info.meta;
  AddAccountToCaches(context.info);
  if (!context.mailboxes.empty()) cache::UpdateMailboxes(account.id, context.mailboxes);
  config::ConfigServiceManager::GetInstance()->SetAccountService(account.id, context.config_values);
  if (cache::GetAppCloudCache()->HasAnyBinding()) {
    shared::PostDelayedTask(shared::QX_MAIN, MoveContactsToCloud, kConvertContactsDelayMs);
  }
  cache::GetCacheManager()->EraseRemovedAccount(account.id);
  cache::GetAccountCloudCache(account.id)->Reset();  // its tags may be those of another cloud account
  ReloadContactViews();
  AutomatorCache::Kick(account.id);
  notify::AccountNotification::GetList()->Invoke(notify::AccountNotification::kAdded, account);
  GetServices().logins->LoginOrVerify(account);
}

// One that was deactivated, or could not be loaded. Who asks may not know yet that it is in use again. False: it stays.
bool DeleteUnusedOnDBThread(int64_t account_id) {
  storage::AccountMetaProvider* rows = MainStorage::GetInstance()->account_meta_provider();
  entity::AccountMeta account;
  account.id = account_id;
  if (!rows || storage::GetAccountStorage(account_id)) return false;
  if (!rows->ReadById(&account) || account.valid == entity::kAccountDeleted) return true;
  // The data that another client works with are not this one's to delete, later neither: without its row nobody does.
  const bool in_use = platform::FileLock().TakeFolder(account.data_path) == platform::FileLock::kHeldByOther;
  return MainStorage::GetInstance()->ExecuteInTransaction(
      [&] { return storage::LogicallyDeleteAccount(account_id, true) && (!in_use || rows->DeleteById(account_id)); });
}

void CloseSessions(const entity::AccountConfig& config) {
  const mail::SessionInfoPtr receiving = CreateReceivingSessionInfo(config);
  const mail::SessionInfoPtr sending =
      config.SMTPServerConfig ? CreateSMTPSessionInfo(*config.SMTPServerConfig) : nullptr;
  for (const auto& info : {receiving, sending}) {
    if (info) mail::SessionManager::GetInstance()->RemoveSessions(info->GetKey());
  }
}

void AccountRemovedOnUIThread(const entity::AccountInfo& account, bool delete_data) {
  cache::GetCacheManager()->RemoveAccountCache(account.meta.id);
  if (!delete_data) cache::GetCacheManager()->AddRemovedAccount(account.meta);
  storage::SyncCacheManager::GetInstance()->RemoveCache(account.meta.id);
  FilterManager::GetInstance()->RemoveAccount(account.meta.id);
  ScheduleMailChecker::GetInstance()->Stop(account.meta.id);
  GetServices().logins->LogOut(account.meta.id);
  CloseSessions(account.config);
  if (delete_data) storage::RunAccountCleaner(kCleanerDelayMs);
  shared::PostTaskToSearch(
      [id = account.meta.id] { storage::SearchStorageManager::GetInstance()->RemoveSearchStorage(id); });
  notify::AccountNotification::GetList()->Invoke(notify::AccountNotification::kRemoved, account.meta);
}

void DeleteUnused(int64_t account_id, std::function<void(bool removed)> done) {
  cache::GetCacheManager()->EraseRemovedAccount(account_id);
  shared::PostTaskForResult(
      shared::QX_DB, [account_id] { return DeleteUnusedOnDBThread(account_id); },
      [done = std::move(done)](bool removed) {
        if (done) done(removed);
      });
  storage::RunAccountCleaner(kCleanerDelayMs);
}

}  // namespace

void AccountLifeSpan::ReadDeactivated(
    int64_t account_id, std::function<void(const std::shared_ptr<const entity::AccountConfig>& config)> done) {
  shared::PostTaskForResult(
      shared::QX_DB, [account_id] { return ReadDeactivatedOnDBThread(account_id); }, std::move(done));
}

void AccountLifeSpan::CountDeactivatedMails(int64_t account_id,
                                            std::function<void(std::optional<int64_t> count)> done) {
  shared::PostTaskForResult(
      shared::QX_DB, [account_id] { return CountMailsOnDBThread(account_id); }, std::move(done));
}

void AccountLifeSpan::DoActive(int64_t account_id, std::function<void(bool active)> done,
                               std::shared_ptr<const entity::AccountConfig> login) {
  shared::PostTaskForResult(
      shared::QX_DB, [account_id, login] { return ActivateAccountOnDBThread(account_id, login.get()); },
      [done = std::move(done)](const ContextPtr& context) {
        if (context) AccountLoadedOnUIThread(*context);
        if (done) done(context != nullptr);
      });
}

void AccountLifeSpan::DoImport(const std::string& folder,
                               std::function<void(int result, const std::string& email)> done) {
  shared::PostTaskForResult(
      shared::QX_DB, [folder] { return ImportAccountOnDBThread(folder); },
      [done = std::move(done)](const Import& import) {
        if (import.context) AccountLoadedOnUIThread(*import.context);
        if (done) done(import.result, import.email);
      });
}

void AccountLifeSpan::DoRemove(int64_t account_id, bool delete_data, std::function<void(bool removed)> done) {
  const cache::AccountInfoPtr account = cache::GetAccount(account_id);
  if (!account) {
    LOG(WARNING) << "DoRemove"
                 << ": Account is not in use: " << account_id;
    if (delete_data) return DeleteUnused(account_id, std::move(done));
    if (done) done(true);
    return;
  }
  LOG(INFO) << "DoRemove"
            << "Start remove account :" << account->meta.email;
  // Whoever activates the account again finds what was set last.
  if (config::ConfigService* settings = config::GetAccountConfigService(account_id)) settings->Flush();
  shared::PostTaskForResult(
      shared::QX_DB, [=] { return storage::LogicallyDeleteAccount(account_id, delete_data); },
      [=](bool removed) {
        if (removed) {
          AccountRemovedOnUIThread(*account, delete_data);
        } else {
          LOG(ERROR) << ": DoRemove account: (" << account_id << ") failed!";
        }
        if (done) done(removed);
      });
}

void AccountLifeSpan::DoRemoveDeactive(int64_t account_id) {
  DeleteUnused(account_id, {});
}

}  // namespace qx
