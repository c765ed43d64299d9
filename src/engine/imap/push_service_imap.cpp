#include "engine/imap/push_service_imap.h"

#include <algorithm>

#include "engine/downlink/downlink_service.h"
#include "model/cache/accounts.h"
#include "model/lookup/mailbox_cache_util.h"
#include "model/lookup/session_info.h"
#include "platform/base/log.h"
#include "platform/base/time.h"
#include "protocol/base/operation_manager.h"

namespace qx {
namespace {

constexpr int kPriority = 2, kFirstRetry = 3, kLastRetry = 300, kLastWithoutConnection = 30;
constexpr int64_t kSettled = 1000, kQuick = 1000;  // ms

// An IDLE ends when mails came or went, or got other marks. The short pause and kSettled together keep the next one
// within two seconds; the long one is for a server that tells of changes again and again while there are none.
int64_t GetPause(int quick_ends) {
  return quick_ends < 2 ? 0 : quick_ends < 20 ? 300 : 5000;
}

}  // namespace

PushServiceIMAP::PushServiceIMAP() {
  platform::NetworkObservers().Add(this);
  proxy_events_.OnCustomProxyChanged = [this](bool) { RetryAllNow(); };
  login_events_.OnAccountVerified = [this](const entity::AccountMeta& account) {
    if (!IsRegistered(account.id)) return;
    DoUnregister(account.id);
    RetryNow(account.id);
  };
  const auto calm = [this](int64_t account) {
    if (const auto idle = idles_.find(account); idle != idles_.end()) idle->second.quick_ends = 0;
  };
  mail_events_.OnMailsUpdated = [calm](int64_t account, const auto&...) { calm(account); };
  mail_events_.OnMailMetasChanged = [calm](const entity::MailMetas& mails) { calm(mails.front()->account_id); };
  mail_events_.OnMailsDeleted = [calm](const std::vector<entity::MailKey>& mails) { calm(mails.front().account_id); };
}

PushServiceIMAP::~PushServiceIMAP() {
  platform::NetworkObservers().Remove(this);
}

void PushServiceIMAP::DoRegister(int64_t account) {
  LOG(INFO) << "Account " << account << " is registering idle.";
  DoIdleInternal(account, true);
}

void PushServiceIMAP::DoUnregister(int64_t account) {
  const auto idle = idles_.extract(account);  // its callback does nothing any more
  if (idle && idle.mapped().operation) idle.mapped().operation->Cancel();
}

void PushServiceIMAP::DoIdleInternal(int64_t account, bool is_new) {
  if (!cache::GetAccountConfig(account)) return Unregister(account);
  const mail::SessionInfoPtr info = CreateReceivingSessionInfo(account);
  if (!info) return;
  Idle& idle = idles_[account];
  idle.operation = std::make_shared<mail::IMAPIdleOperation>(info, kPriority);
  idle.operation->SetCallback(
      idle.weak.Bind([this, account](const shared::ErrorPtr& error, const mail::IdleResult& news) {
        OnIdleDone(account, mail::CodeOf(error), news);
      }));
  idle.started_at = platform::TicksMs();
  // Once it waits, nothing that comes is missed; what came before is looked for then. A slow server is asked twice.
  idle.timer.Stop();
  if (is_new) {
    idle.timer.Start(kSettled, [this, account] { Push(account); });
    idle.operation->SetProgressCallback(idle.weak.Bind([this, account](uint64_t, uint64_t) {
      if (!idles_[account].timer.IsRunning()) Push(account);
    }));
  }
  mail::GetIMAPOperationManager()->Add(idle.operation);
}

void PushServiceIMAP::OnIdleDone(int64_t account, mail::ErrorCode code, const mail::IdleResult& news) {
  Idle& idle = idles_[account];
  idle.operation = nullptr;
  idle.timer.Stop();
  if (code == mail::ErrorCode::None) return DidHearNews(account, &idle, news);
  if (code == mail::ErrorCode::IdleNotEnabled) return;
  idle.retry_delay = std::clamp(idle.retry_delay * 2, kFirstRetry, kLastRetry);
  // An outage is short, as a rule, and to look for its end costs nothing.
  if (code == mail::ErrorCode::Connection) idle.retry_delay = std::min(idle.retry_delay, kLastWithoutConnection);
  // The server had no other connection left for the account's work. For a while polling has to do.
  if (code == mail::ErrorCode::TooOften) idle.retry_delay = kLastRetry;
  LOG(WARNING) << "IMAP: Account " << account << " try do idle failed with error " << static_cast<uint32_t>(code)
               << ", retry in " << idle.retry_delay << " second(s).";
  idle.timer.Start(idle.retry_delay * 1000, [this, account] { DoIdleInternal(account, true); });
}

void PushServiceIMAP::DidHearNews(int64_t account, Idle* idle, const mail::IdleResult& news) {
  idle->retry_delay = 0;
  idle->quick_ends = platform::TicksMs() - idle->started_at < kQuick ? idle->quick_ends + 1 : 0;
  if (const int64_t pause = GetPause(idle->quick_ends); pause > 0) {
    idle->timer.Start(pause, [this, account] { DoIdleInternal(account, true); });
  } else {
    DoIdleInternal(account, false);  // before the listing: so it gets the connection, which misses nothing
  }
  if (news.messages) return Push(account);
  SyncDownlinkMails(cache::GetMailboxByType(account, entity::kInbox), kPriority, {});
}

void PushServiceIMAP::OnNetworkChanged(platform::ConnectionType type) {
  if (type != platform::ConnectionType::kNone) RetryAllNow();
}

void PushServiceIMAP::RetryAllNow() {
  for (const int64_t account : std::set(accounts())) RetryNow(account);
}

// With the old password the pauses have grown to minutes. Or it waits at a server that is not the account's any more.
void PushServiceIMAP::RetryNow(int64_t account) {
  Idle& idle = idles_[account];
  idle.retry_delay = 0;
  if (!idle.operation) DoIdleInternal(account, true);
}

}  // namespace qx
