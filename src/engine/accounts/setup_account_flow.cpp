#include "engine/accounts/setup_account_flow.h"

#include "engine/accounts/account_loading.h"
#include "engine/accounts/enterprise_accounts.h"
#include "engine/accounts/force_change_server_config_flow.h"
#include "engine/folders/folder_service.h"
#include "engine/frame/flow_scheduler.h"
#include "engine/frame/mail_server.h"
#include "entity/account_traits.h"
#include "entity/signature.h"
#include "model/cache/accounts.h"
#include "model/cache/cache_manager.h"
#include "model/lookup/contact_order.h"
#include "model/lookup/mailbox_cache_util.h"
#include "model/notify/notification_center.h"
#include "model/settings/config_service_manager.h"
#include "platform/base/ascii.h"
#include "platform/base/log.h"
#include "platform/files/files.h"
#include "shared/thread_manager.h"
#include "storage/account/account_path_provider.h"
#include "storage/account/account_removal.h"
#include "storage/account/cleaners.h"
#include "storage/app/account_meta_provider.h"
#include "storage/app/main_storage.h"
#include "storage/mail/account_storage.h"
#include "storage/mail/local_mailboxes.h"
#include "storage/mail/mailbox_provider.h"

namespace qx {
namespace {

constexpr int kPriority = 3;

// An account starts with the signature of the client, unless its server has brought one.
void SetDefaultSignature(entity::AccountConfig* config) {
  auto settings = config->WebMailSettings ? std::make_shared<entity::WebMailSettings>(*config->WebMailSettings)
                                          : std::make_shared<entity::WebMailSettings>();
  if ((config->Enterprise && settings->enterpriseSettings.empty()) || settings->signature.empty()) {
    settings->localSignature = entity::kClientSignature;
  }
  config->WebMailSettings = std::move(settings);
}

// The calendars and contacts of the replaced account stay, and the user may have typed where their servers are; and how
// he calls himself.
void TakeSettings(int64_t replaced, entity::AccountConfig* config) {
  entity::AccountMeta account;
  entity::AccountConfig old;
  account.id = replaced;
  if (!storage::MainStorage::GetInstance()->account_meta_provider()->ReadById(&account) ||
      !storage::ReadAccount(account.data_path, &old)) {
    return;
  }
  config->CloudSenderName = old.CloudSenderName;
  // The mails may have moved to another provider, whose password the old servers are not to learn.
  if (!platform::EqualsIgnoringCase(old.GetServerDomain(), config->GetServerDomain())) return;
  if (old.CalendarConfig && !old.CalendarConfig->host.empty() && MayTypeServer(*config, DavService::kCalendars)) {
    config->CalendarConfig = old.CalendarConfig;
    config->CalendarHomeSet = old.CalendarHomeSet;
    config->CalendarAllowedOptions = old.CalendarAllowedOptions;
  }
  if (old.ContactConfig && !old.ContactConfig->host.empty() && MayTypeServer(*config, DavService::kContacts)) {
    auto contacts = std::make_shared<entity::ContactConfig>(*old.ContactConfig);
    contacts->ctag.clear();  // what it stands for is compared anew
    config->ContactConfig = std::move(contacts);
  }
}

// The account with its first mailboxes in the place of the other one, or nothing, whatever ends the client meanwhile.
bool StoreAccount(int64_t replaced, entity::AccountInfo* account, AccountContext* context) {
  storage::MainStorage* const main = storage::MainStorage::GetInstance();
  storage::AccountStorage* storage = nullptr;
  const auto store_mailboxes = [&] {
    return std::ranges::all_of(storage::MakeDefaultMailboxes(storage->account()), [&](const entity::Mailbox& mailbox) {
      return storage->mailbox_provider()->InsertMailbox(mailbox);
    });
  };
  const bool stored = main->ExecuteInTransaction([&] {
    storage = main->AddAccount(account);
    if (!storage || !storage->ExecuteInTransaction(store_mailboxes) ||
        !PrepareAccountOnDBThread(*storage, account->meta, context)) {
      return false;
    }
    if (replaced) storage::ReplaceRemovedAccount(replaced);
    return true;
  });
  if (!stored && storage) {
    main->CloseAccountStorage(account->meta.id);
    platform::DeletePath(account->meta.data_path, true);  // it was made for this account
  }
  return stored;
}

}  // namespace

void SetupAccountFlow::Start(const entity::AccountInfo& account, Callback callback, int64_t replaced) {
  account_ = account;
  // Who logs in on a web page may have another address there than the one that he was asked about.
  for (const entity::AccountMeta& removed : cache::GetCacheManager()->removed_accounts()) {
    const bool is_same = removed.id == replaced && platform::EqualsIgnoringCase(removed.email, account.meta.email);
    if (is_same) replaced_ = replaced;
  }
  callback_ = std::move(callback);
  DetachFlow::Start();
  MailServer::Of(account.meta.type)
      ->TryNewAccount(account.config, kPriority,
                      weak_.Bind([this](const shared::ErrorPtr& error) { DidTryNewAccount(error); }));
}

void SetupAccountFlow::DidTryNewAccount(const shared::ErrorPtr& error) {
  if (error) return Finish(error);
  const bool may_be_known = entity::GetImapServer(account_.config);
  const cache::AccountInfoPtr known = may_be_known ? cache::FindAccountByEmail(account_.meta.email) : nullptr;
  if (!known) return AddAccount();
  if (entity::GetImapServer(known->config)) return RefreshServers(known->meta);
  LOG(WARNING) << "DidTryNewAccount"
               << " : id=" << known->meta.id << " type=" << int{known->meta.type};
  account_.meta = {};
  Finish(nullptr);
}

void SetupAccountFlow::RefreshServers(const entity::AccountMeta& known) {
  account_.meta = known;
  refresh_pass_flow_.Run(known.id, account_.config, [this](bool stored) {
    if (stored) return SyncFolders();
    Finish(shared::MakeDatabaseError(0, "", ""));
  });
}

void SetupAccountFlow::AddAccount() {
  if (!ForceChangeServerConfigFlow::IsCorporate(account_.config.IMAPServerConfig)) return DoAddAccountOnDB(false);
  std::make_shared<ForceChangeServerConfigFlow>()->CheckForAccount(
      0, account_.config.IMAPServerConfig,
      weak_.Bind(std::bind_front(&SetupAccountFlow::DidCheckCorpConfigChanged, this)));
}

void SetupAccountFlow::DidCheckCorpConfigChanged(bool changed,
                                                 std::shared_ptr<const entity::IMAPServerConfig> imap_config) {
  account_.config.IMAPServerConfig = std::move(imap_config);
  DoAddAccountOnDB(changed);
}

void SetupAccountFlow::DoAddAccountOnDB(bool server_changed) {
  struct Added {
    shared::ErrorPtr error;
    AccountContext context;
  };
  shared::PostTaskForResult(
      shared::QX_DB,
      [account = account_, replaced = replaced_, server_changed]() mutable {
        Added added;
        added.error = AddAccountOnDB(replaced, &account, &added.context);
        if (!added.error && server_changed) WriteForceChangedCorpConfigVersion();
        return added;
      },
      weak_.Bind([this](const Added& added) {
        if (!added.error) return DidAddAccountOnDB(added.context);
        account_.meta = {};
        Finish(added.error);
      }));
}

shared::ErrorPtr SetupAccountFlow::AddAccountOnDB(int64_t replaced, entity::AccountInfo* account,
                                                  AccountContext* context) {
  const std::string root = storage::AccountPathProvider::GetInstance()->ChooseDataPathForPC();
  if (root.empty() || !account->meta.SetDataPathUnder(root)) {
    return shared::MakeDatabaseError(0, "", "None suitable disk");
  }
  SetDefaultSignature(&account->config);
  if (replaced) TakeSettings(replaced, &account->config);
  if ((replaced && !LeaveCalendarServer(replaced)) || !StoreAccount(replaced, account, context)) {
    LOG(ERROR) << "AddAccount to DB failed.";
    return shared::MakeDatabaseError(0, "", "");
  }
  if (replaced) storage::GiveOnOfReplacedAccounts();
  return nullptr;
}

void SetupAccountFlow::DidAddAccountOnDB(const AccountContext& context) {
  account_ = context.info;
  const int64_t id = account_.meta.id;
  AddAccountToCaches(account_);
  config::ConfigServiceManager::GetInstance()->SetAccountService(id, context.config_values);
  cache::UpdateMailboxes(id, storage::MakeDefaultMailboxes(account_.meta.key()));
  if (replaced_) {
    constexpr int64_t kCleanerDelayMs = 10'000;
    cache::GetCacheManager()->EraseRemovedAccount(replaced_);
    storage::RunAccountCleaner(kCleanerDelayMs);
    ReloadContactViews();
  }
  SyncFolders();
}

void SetupAccountFlow::SyncFolders() {
  qx::SyncFolders(
      account_.meta.id, kPriority,
      weak_.Bind([this](int64_t, const entity::Mailboxes&, const shared::ErrorPtr& error) { DidFetchFolders(error); }));
}

// The account is there all the same: its folders come with the next synchronisation.
void SetupAccountFlow::DidFetchFolders(const shared::ErrorPtr& error) {
  if (error) {
    LOG(WARNING) << "DidFetchFolders"
                 << ": " << shared::ToText(error);
  }
  if (!cache::GetAccount(account_.meta.id))
    return Finish(MakeNoAccountError("qx::SetupAccountFlow"));  // removed meanwhile
  notify::AccountNotification::GetList()->Invoke(notify::AccountNotification::kAdded, account_.meta);
  Finish(nullptr);
}

void SetupAccountFlow::Finish(const shared::ErrorPtr& error) {
  LOG(INFO) << "Finish" << (error ? " : " + shared::ToText(error) : "");
  const entity::AccountKey key = error ? entity::AccountKey() : account_.meta.key();
  if (callback_) shared::PostTaskToMain([callback = std::move(callback_), error, key] { callback(error, key); });
  DetachFlow::Finish();
}

}  // namespace qx
