#include "engine/imap/push_service_imap.h"

#include <algorithm>

#include "model/cache/accounts.h"
#include "model/lookup/session_info.h"
#include "platform/base/log.h"
#include "platform/base/time.h"
#include "protocol/base/operation_manager.h"

namespace qx {
namespace {

constexpr int kPriority = 2, kFirstRetry = 3, kLastRetry = 300;
constexpr int64_t kSettled = 1000, kQuick = 1000;  // ms

// An IDLE ends when mails came or went. The short pause and kSettled together keep the next one within two seconds; the
// long one is for a server that tells of changes again and again while no mail comes.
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
  mail_events_.OnMailsUpdated = [this](int64_t account, const auto&...) {
    if (const auto idle = idles_.find(account); idle != idles_.end()) idle->second.quick_ends = 0;
  };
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
  idle.operation->SetCallback(idle.weak.Bind(
      [this, account](const shared::ErrorPtr& error, mail::Nothing) { OnIdleDone(account, mail::CodeOf(error)); }));
  idle.started_at = platform::TicksMs();
  // Once it waits, nothing that comes is missed; what came before is looked for then.
  idle.timer.Stop();
  if (is_new) idle.timer.Start(kSettled, [this, account] { Push(account); });
  mail::GetIMAPOperationManager()->Add(idle.operation);
}

void PushServiceIMAP::OnIdleDone(int64_t account, mail::ErrorCode code) {
  Idle& idle = idles_[account];
  idle.operation = nullptr;
  idle.timer.Stop();
  if (code == mail::ErrorCode::None) return DidHearNews(account, &idle);
  if (code == mail::ErrorCode::IdleNotEnabled) return;
  idle.retry_delay = std::clamp(idle.retry_delay * 2, kFirstRetry, kLastRetry);
  // The server had no other connection left for the account's work. For a while polling has to do.
  if (code == mail::ErrorCode::TooOften) idle.retry_delay = kLastRetry;
  LOG(WARNING) << "IMAP: Account " << account << " try do idle failed with error " << static_cast<uint32_t>(code)
               << ", retry in " << idle.retry_delay << " second(s).";
  idle.timer.Start(idle.retry_delay * 1000, [this, account] { DoIdleInternal(account, true); });
}

void PushServiceIMAP::DidHearNews(int64_t account, Idle* idle) {
  idle->retry_delay = 0;
  idle->quick_ends = platform::TicksMs() - idle->started_at < kQuick ? idle->quick_ends + 1 : 0;
  if (const int64_t pause = GetPause(idle->quick_ends); pause > 0) {
    idle->timer.Start(pause, [this, account] { DoIdleInternal(account, true); });
  } else {
    DoIdleInternal(account, false);  // before the listing: so it gets the connection, which misses nothing
  }
  Push(account);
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
