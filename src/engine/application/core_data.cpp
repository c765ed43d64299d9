/*
 * Stored state is read on the database thread into one CoreData, and a posted task then hands it
 * to the UI thread, where DidPrepareCoreData fills the caches, the settings service and
 * StartupState from it. The two threads share the struct without a lock, because nothing writes to
 * it after the post. Accounts must be read before the check for an interrupted import, which goes
 * through those that were loaded. An account that cannot be read does not stop the start: it is
 * set apart, with the reason, for the first window.
 */
#include "engine/application/core_data.h"

#include "engine/accounts/account_loading.h"
#include "engine/accounts/network_settings.h"
#include "engine/application/startup_state.h"
#include "engine/import/migration_context.h"
#include "engine/listing/new_mail_notifier.h"
#include "engine/lock/app_locker.h"
#include "engine/lock/shortcut_manager.h"
#include "engine/people/promotion_filter.h"
#include "entity/account_state.h"
#include "entity/migration_context.h"
#include "model/cache/app_cloud_cache.h"
#include "model/cache/cache_manager.h"
#include "model/cache/calendar_cache.h"
#include "model/cache/mail_qun_cache.h"
#include "model/lookup/mailbox_cache_util.h"
#include "model/settings/config_service_manager.h"
#include "platform/base/log.h"
#include "platform/files/file_lock.h"
#include "platform/files/files.h"
#include "protocol/channel/session_manager.h"
#include "shared/json.h"
#include "shared/thread_manager.h"
#include "storage/app/account_meta_provider.h"
#include "storage/app/app_config_provider.h"
#include "storage/app/main_storage.h"
#include "storage/calendar/calendar_provider.h"
#include "storage/contacts/contacts_storage.h"
#include "storage/contacts/qun_providers.h"
#include "storage/contacts/vcard_sync_provider.h"
#include "storage/mail/account_storage.h"
#include "storage/mail/mailbox_provider.h"
#include "storage/mail/sent_mail.h"

namespace qx {
namespace {

struct CoreData {
  config::ConfigValueMap app_settings;
  std::vector<AccountContext> accounts;
  std::map<int64_t, entity::Mailboxes> mailboxes;  // by account. No mail is looked for in a folder that the cache lacks
  // Holds the deactivated accounts and also each one in unavailable_accounts, so an account that
  // failed to load stands in both lists.
  std::vector<entity::AccountMeta> removed_accounts;
  std::vector<UnavailableAccount> unavailable_accounts;
  std::vector<entity::MailKey> interrupted_mails;
  cache::MailQunCache::Quns mail_quns;
  std::vector<ical::CalendarMetaPtr> calendars;
  AppLockRecord lock;
  bool migration_pending = false, contacts_need_repair = false;
};

// Sorts the stored rows by their valid mark: active ones are loaded, deactivated ones are listed
// as removed, and a row with another value goes into no list.
void ReadAccounts(CoreData* data) {
  storage::MainStorage* main = storage::MainStorage::GetInstance();
  std::vector<entity::AccountMeta> rows;
  main->account_meta_provider()->ReadAll(&rows);
  for (const entity::AccountMeta& account : rows) {
    if (account.valid == entity::kAccountDeactivated) data->removed_accounts.push_back(account);
    if (account.valid != entity::kAccountActive) continue;
    const storage::AccountStorage* storage = storage::GetAccountStorage(account.id);
    AccountContext context;
    if (storage && PrepareAccountOnDBThread(*storage, account, &context)) {
      data->accounts.push_back(std::move(context));
      // The index operator makes the entry, so a loaded account has one even if no mailbox is read
      // into it.
      storage->mailbox_provider()->ReadMailboxes(&data->mailboxes[account.id]);
    } else {
      const bool missing = !platform::PathExists(account.data_path);
      LOG(WARNING) << "Account " << account.id << (missing ? " has no folder" : " cannot be read");
      main->CloseAccountStorage(account.id);
      // The lock object lives only for this expression, since just its answer is wanted: whether
      // somebody else holds the folder. A missing folder is not tried and counts as not in use.
      const bool in_use =
          !missing && platform::FileLock().TakeFolder(account.data_path) == platform::FileLock::kHeldByOther;
      data->unavailable_accounts.push_back(
          {account.email, account.data_path, missing, in_use, storage::HoldsLaterDatabase(account.data_path)});
      data->removed_accounts.push_back(account);  // where the user can try again, or delete it
    }
  }
}

void ReadMailQuns(CoreData* data) {
  storage::ContactsStorage* contacts = storage::ContactsStorage::GetInstance();
  std::vector<entity::QunProfile> profiles;
  contacts->qun_provider()->GetAll(&profiles);
  for (entity::QunProfile& profile : profiles) {
    auto qun = std::make_shared<cache::MailQunEntity>();
    std::vector<entity::QunMember> members;
    contacts->qun_member_provider()->GetMembers(profile.Address, &members);
    for (entity::QunMember& member : members) qun->members[member.Email] = std::move(member);
    // Copied now because the profile is moved from on the next line, and the address is still
    // needed as the key of the finished group.
    const std::string address = profile.Address;
    qun->info = std::make_shared<const entity::QunProfile>(std::move(profile));
    data->mail_quns[address] = std::move(qun);
  }
}

// Or it has still to tell what it has lost, or an account was out of reach when its turn came.
bool WasMigrationInterrupted(const std::vector<AccountContext>& accounts) {
  const shared::Json context = shared::JsonRead(storage::GetAppConfigProvider()->GetMigrationContext());
  int32_t state = 0;
  std::string source;
  context.Get("currentMigrationType", &state);
  context.Get("appPath", &source);
  // An account without a record, or whose record has no path, has nothing to wait for. One with a
  // path waits until its type is kAccountDone.
  const auto is_waiting = [](const AccountContext& account) {
    const auto& record = account.info.config.MigrationContext;
    return record && !record->accountPath.empty() && record->currentMigrationType != migration::kAccountDone;
  };
  // Without a source path the answer is false, whatever else is stored. With one, a state of
  // kFinish is not enough: recorded losses, or a single account that still waits, make the answer
  // true.
  return !source.empty() && (state != migration::MigrationState::kFinish || context.Find("losses") ||
                             std::ranges::any_of(accounts, is_waiting));
}

// Accounts enter the caches before their mailboxes do, and their settings are gathered in the same
// loop because the settings service takes those of the application and of all loaded accounts in
// one call.
void DidPrepareCoreData(const CoreData& data) {
  std::map<int64_t, config::ConfigValueMap> account_settings;
  for (const AccountContext& account : data.accounts) {
    const entity::AccountMeta& meta = account.info.meta;
    LOG(INFO) << "Prepare cache account id " << meta.id << " email " << meta.email;
    AddAccountToCaches(account.info);
    account_settings[meta.id] = account.config_values;
  }
  for (const auto& [account, mailboxes] : data.mailboxes) cache::UpdateMailboxes(account, mailboxes);
  for (const entity::AccountMeta& account : data.removed_accounts) cache::GetCacheManager()->AddRemovedAccount(account);
  for (const auto& [address, qun] : data.mail_quns) cache::GetMailQunCache()->SetQun(address, qun);
  cache::GetCalendarCache()->AddCalendars(data.calendars);
  NewMailNotifier::GetInstance();  // notes from now on when accounts are added
  // Must come before the calls of GetAppString below, which ask for values that are handed over
  // here.
  config::ConfigServiceManager::GetInstance()->Initialize(data.app_settings, account_settings);
  ApplyNetworkSettings();
  if (xqp::HasChannelServices()) cache::GetAppCloudCache()->Load();  // else a login of earlier days leads nowhere
  PromotionFilter::GetInstance()->LoadRule(config::GetAppString("PromotionRule"));
  PromotionFilter::GetInstance()->LoadSysLists(config::GetAppString("PromotionSysList"));
  ShortcutManager::GetInstance()->LoadFromSettings();
  AppLocker::GetInstance()->Load(data.lock);

  StartupState* state = StartupState::GetInstance();
  // Counts only accounts that were loaded. With two active accounts that both cannot be read, this
  // is true while unavailable_accounts has two entries.
  state->no_account = data.accounts.empty();
  state->migration_pending = data.migration_pending;
  state->contacts_need_repair = data.contacts_need_repair;
  state->unavailable_accounts = data.unavailable_accounts;
  state->interrupted_mails = data.interrupted_mails;
  // Not carried in CoreData like the values above, but taken here, on the UI thread.
  state->damaged_databases = storage::TakeDamagedDatabases();
}

}  // namespace

void PrepareCoreData() {
  auto data = std::make_shared<CoreData>();
  // A failure is only logged; the start goes on with whatever the map holds.
  if (!config::LoadAppConfigValues(&data->app_settings)) LOG(WARNING) << "Load appconfig failed";
  ReadAccounts(data.get());
  ReadMailQuns(data.get());
  storage::GetCalendarProvider()->GetCalendars(storage::RowScope::kLive, &data->calendars);
  data->migration_pending = WasMigrationInterrupted(data->accounts);
  data->interrupted_mails = storage::TakeInterruptedMails();
  data->contacts_need_repair = storage::ContactsStorage::GetInstance()->vcard_provider()->HasUnprocessedRows();
  data->lock = AppLocker::ReadLockRecord();
  LoadProxySettings();
  // The task holds its own reference to the data, which therefore outlive this function. Nothing
  // may change them here after the post.
  shared::PostTaskToMain([data] { DidPrepareCoreData(*data); });
}

}  // namespace qx
