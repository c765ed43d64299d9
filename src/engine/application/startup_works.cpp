#include "engine/application/startup_works.h"

#include "engine/accounts/enterprise_accounts.h"
#include "engine/accounts/force_change_server_config_flow.h"
#include "engine/accounts/oauth_switch_status.h"
#include "engine/application/store_config.h"
#include "engine/arrival/poll_notification.h"
#include "engine/calendar/default_calendars.h"
#include "engine/care/import_eml_files.h"
#include "engine/care/moved_folder.h"
#include "engine/cloud/cloud_data_services.h"
#include "engine/cloud/cloud_login.h"
#include "engine/frame/flow_manager.h"
#include "engine/people/promotion_sync.h"
#include "engine/rules/automator_cache.h"
#include "engine/sending/sent_auto_save_manager.h"
#include "engine/uplink/long_change.h"
#include "engine/uplink/sync_mail.h"
#include "engine/uplink/uplink_service.h"
#include "engine/usage/statistic_log.h"
#include "engine/usage/statistic_works.h"
#include "install/delete_later.h"
#include "install/unpacked_setup.h"
#include "model/cache/accounts.h"
#include "model/cache/app_cloud_cache.h"
#include "model/cache/cache_manager.h"
#include "model/lookup/contact_order.h"
#include "model/notify/notification_center.h"
#include "model/settings/services.h"
#include "platform/base/log.h"
#include "platform/base/worker_pool.h"
#include "protocol/channel/logger.h"
#include "protocol/channel/session_manager.h"
#include "shared/mail_address_auto_completion.h"
#include "shared/paths.h"
#include "shared/service_settings.h"
#include "shared/thread_manager.h"
#include "shared/version.h"
#include "storage/account/cleaners.h"
#include "storage/app/account_meta_provider.h"
#include "storage/app/main_storage.h"
#include "storage/contacts/contact_ex_provider.h"
#include "storage/contacts/contacts_storage.h"

namespace qx {
namespace {

// The reports name the accounts and the computer, so a maker has to ask for them besides having a server.
void StartRemoteLog() {
  if (!xqp::HasChannelServices() || shared::GetServiceText("usage_reports").empty()) return;
  xqp::Logger::GetInstance()->Init(shared::ClientId::GetInstance()->Get());
  SetStatisticUploader([](const StatisticLog& log, StatisticCompletion done) {
    xqp::Logger::GetInstance()->Write(log.kind, log.category, "", log.text,
                                      [done = std::move(done)](xqp::RequestStatus status, const auto&) {
                                        if (done) done(status == xqp::RequestStatus::kSuccess);
                                      });
  });
}

CloudPushHandlers MakeCloudPushHandlers() {
  const auto tell_observers = [](const std::vector<std::string>& emails) {
    LOG(INFO) << "CloudPush.delEmails";
    notify::CloudNotification::GetList()->Notify(&notify::CloudNotification::Observer::OnRelatedEmailsRemoved, emails);
  };
  const auto sync_settings = [](const char* command) {
    return [command](const std::vector<std::string>&) {
      LOG(INFO) << command;
      GetServices().cloud->SyncSettings();
    };
  };
  return {tell_observers, sync_settings("CloudPush.globalSettings"), sync_settings("CloudPush.accountSettings")};
}

void StartCloud(const Services& services) {
  PrepareCloudServices();
  services.cloud->SetPushHandlers(MakeCloudPushHandlers());
  if (cache::GetAppCloudCache()->HasAnyBinding()) services.cloud->AfterLogin();
}

void StartSchedules(const Services& services) {
  constexpr int64_t kRemindersDelayMs = 5000;
  services.updater->Schedule();
  ScheduleSyncFestivals([](int64_t account) { GetServices().calendars->Sync(account, {}); });
  const auto start_reminders = [] {
    GetServices().calendars->GenerateAlerts(false);
    GetServices().calendars->StartReminders();
  };
  shared::PostDelayedTask(shared::QX_MAIN, start_reminders, kRemindersDelayMs);
}

void RefreshLists() {
  if (xqp::HasChannelServices()) {
    auto* const promotions = FlowManager::GetInstance()->Get<SyncPromotionFlowScheduler>();
    promotions->SyncRule({});
    promotions->SyncSysList({});
  }
  SignatureService::Reload();
  for (const int kind : {0, 1}) MailTemplateService::Reload(kind);
  LoadStoreConfig();
}

void SettleMovedData() {
  std::vector<entity::AccountMeta> accounts;
  auto* const provider = storage::MainStorage::GetInstance()->account_meta_provider();
  if (!provider || !provider->ReadAll(&accounts)) return;
  std::vector<std::string> in_use{shared::GetPath(shared::paths::DIR_DATA)};
  for (const entity::AccountMeta& account : accounts) in_use.push_back(account.data_path);
  platform::WorkerPool::Post([in_use] { SettleBrokenMove(in_use); });
}

void SpellNames() {
  auto* const provider = storage::ContactsStorage::GetInstance()->contact_ex_provider();
  if (provider && !provider->SpellNames()) LOG(ERROR) << "Names of contacts were not spelled";
}

}  // namespace

void DispatchStartupWorks() {
  const Services& services = GetServices();
  LOG(INFO) << "Initialization done";
  StartRemoteLog();
  StartStatistics();
  StartCloud(services);
  shared::MailAddressAutoCompletion::GetInstance();
  platform::WorkerPool::Post(installer::DeleteAfterRebootHelper::DeletePendingUnlessInstalling);
  platform::WorkerPool::Post(installer::DeleteLeftSetups);
  storage::RunTmpFolderCleaner(10'000);
  shared::PostTaskToDb(SettleMovedData);
  storage::RunAccountCleaner(25'000);
  storage::RunMailboxCleaner(30'000);
  shared::PostDelayedTask(shared::QX_DB, SpellNames, 35'000);
  ReloadContactViews();
  OAuthSwitchStatus::GetInstance()->Refresh();
  StartSchedules(services);
  std::make_shared<ForceChangeServerConfigFlow>()->Run();
  std::make_shared<FindEnterpriseAccountsFlow>()->Run();
  RefreshLists();
  PollNotification::GetInstance();  // hears of the accounts
  for (const cache::AccountInfoPtr& account : cache::GetAccounts()) {
    notify::AccountNotification::GetList()->Invoke(notify::AccountNotification::kLoaded, account->meta);
    SentAutoSaveManager::GetInstance()->Resume(account->meta.id);
    StartSyncUplinkLoop(account->meta.id, 1, {});  // what the last run could not tell the server
    LongChange::GoOn(account->meta.id);
    GoOnWithImports(account->meta.id);
    AutomatorCache::Kick(account->meta.id);
  }
}

}  // namespace qx
