#include "engine/arrival/poll_notification.h"

#include <algorithm>

#include "engine/arrival/mail_notification_flow.h"
#include "engine/arrival/push_service.h"
#include "engine/frame/flow_manager.h"
#include "engine/frame/flow_scheduler.h"
#include "engine/frame/mail_server.h"
#include "engine/listing/list_mail_flow_scheduler.h"
#include "engine/rules/automator_cache.h"
#include "engine/sending/send_mail_flow.h"
#include "engine/uplink/delete_local_mail_flow.h"
#include "engine/uplink/uplink_service.h"
#include "engine/usage/daily_statistics.h"
#include "engine/usage/statistics.h"
#include "model/cache/accounts.h"
#include "model/lookup/contact_order.h"
#include "model/lookup/listable_mailbox.h"
#include "model/lookup/mailbox_cache_util.h"
#include "model/lookup/mailbox_util.h"
#include "model/settings/services.h"
#include "platform/base/command_line.h"
#include "platform/base/log.h"
#include "platform/sockets/network_monitor.h"
#include "shared/thread_manager.h"

namespace qx {
namespace {

constexpr int kPriority = 1;
constexpr int64_t kCleaningDelay = 120'000;  // ms

bool CanBeListed(const entity::Mailbox& mailbox) {
  return mailbox.Selectable && CanListNewMails(mailbox);
}

// During a sleep lines die without a word, and on the same network nothing else would tell: whoever waits for news
// there would do so for minutes. The network itself may need some seconds more, so its type says nothing yet.
void RenewConnections() {
  platform::NetworkObservers().Notify(
      [](platform::NetworkObserver& observer) { observer.OnNetworkChanged(platform::ConnectionType::kUnknown); });
}

PushService::Callback LookForNewMail(bool push) {
  return [push](int64_t account) {
    LOG(INFO) << (push ? "OnPushNewMail" : "OnPollNewMail") << ": account_id=" << account;
    FlowManager::GetInstance()->Get<MailNotificationFlowScheduler>()->StartFetch(account, push);
  };
}

}  // namespace

PollNotification::PollNotification() {
  using Account = entity::AccountMeta;
  account_events_.OnAccountLoaded = [this](const Account& account) { OnAccountLoaded(account); };
  account_events_.OnAccountAdded = [this](const Account& account) { OnAccountAdded(account); };
  account_events_.OnAccountVerified = [this](const Account& account) { OnAccountVerified(account); };
  account_events_.OnAccountRemoved = [this](const Account& account) { OnAccountRemoved(account); };
  folder_events_.OnMailboxesChanged = [this](int64_t account, const std::vector<std::string>& added,
                                             const std::vector<std::string>&) { OnMailboxesAdded(account, added); };
  clock_events_.OnResumed = RenewConnections;
  FlowManager::GetInstance()->Get<ListMailFlowScheduler>()->SetBacklogCallback(
      weak_.Bind([this](int64_t account) { OnBacklog(account); }));
}

void PollNotification::OnAccountLoaded(const entity::AccountMeta& account) {
  EnterSentMeetings(account.id);
  BringHome(account.id, {});
  ScheduleAccountWork(account);
}

void PollNotification::OnAccountAdded(const entity::AccountMeta& account) {
  OnAccountLoaded(account);
  GetServices().cloud->AfterAddAccount(account);
  DailyStatistics::GetInstance()->SendNewAccount(account.email);
  Statistics::InitAccountStat(account.key());
}

void PollNotification::OnAccountVerified(const entity::AccountMeta& account) {
  cache::UpdateAccountAuthentication(account.id, true);
  StartSyncUplinkLoop(account.id, kPriority, {});  // after a refused login it does not try again by itself
  AutomatorCache::Kick(account.id);
  BringHome(account.id, {});
}

void PollNotification::OnAccountRemoved(const entity::AccountMeta& account) {
  list_all_queues_.erase(account.id);
  backlogs_.erase(account.id);
  ReloadContactViews();
  Statistics::RemoveAccountStat(account.id);
}

void PollNotification::OnMailboxesAdded(int64_t account, const std::vector<std::string>& added) {
  entity::Mailboxes appeared = MailboxUtil::GetWatchedMailboxes(account);
  const std::set<std::string_view> ids(added.begin(), added.end());
  std::erase_if(appeared, [&](const entity::Mailbox& mailbox) { return !ids.contains(mailbox.Id); });
  if (!appeared.empty()) BringHome(account, appeared);
}

void PollNotification::ScheduleAccountWork(const entity::AccountMeta& account) {
  auto* const cleaning = FlowManager::GetInstance()->Get<DeleteLocalMailFlowScheduler>();
  cleaning->AddAccount(account.id);
  cleaning->Start(kCleaningDelay);
  if (PushService* const push = MailServer::Of(account.type)->GetPushService()) {
    push->SetPushCallback(LookForNewMail(true));
    push->SetPollCallback(LookForNewMail(false));
    push->Register(account.id);
  }
}

void PollNotification::BringHome(int64_t account, const entity::Mailboxes& mailboxes) {
  FlowManager::GetInstance()->Get<MailNotificationFlowScheduler>()->StartFetch(account, false, mailboxes);
  ListAllMails(account);
}

void PollNotification::ListAllMails(int64_t account) {
  const cache::AccountMetaPtr meta = cache::GetAccountMeta(account);
  if (!meta || platform::CommandLine::ForProcess().Has("imap-no-list-all")) return;
  if (RefuseWhileMigrating(account, "Migration is running, can't list all mails")) return;
  entity::Mailboxes mailboxes = cache::GetMailboxes(account);
  std::erase_if(mailboxes, [](const entity::Mailbox& mailbox) { return !CanBeListed(mailbox); });
  list_all_queues_.erase(account);
  const auto made = MailServer::Of(meta->type)
                        ->MakeBringHomeQueue(std::move(mailboxes), [this, account](const shared::ErrorPtr& error) {
                          DidListAllMails(account, error);
                        });
  if (!made.flow) return;
  list_all_queues_[account] = made.flow;
  made.flow->Run();
}

void PollNotification::OnBacklog(int64_t account) {
  if (list_all_queues_.contains(account)) {
    backlogs_.insert(account);
  } else {
    ListAllMails(account);
  }
}

void PollNotification::DidListAllMails(int64_t account, const shared::ErrorPtr& error) {
  list_all_queues_.erase(account);
  if (backlogs_.erase(account) > 0 && !error) ListAllMails(account);
}

}  // namespace qx
