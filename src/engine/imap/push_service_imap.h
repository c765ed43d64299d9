#pragma once

#include <cstdint>
#include <map>
#include <memory>

#include "engine/arrival/push_service.h"
#include "model/notify/delegates.h"
#include "platform/base/exit_manager.h"
#include "platform/base/weak.h"
#include "platform/sockets/network_monitor.h"
#include "protocol/imap/imap_operations.h"

namespace qx {

// IMAP servers tell at once when something happens in the inbox: an IDLE waits there for each account. When it fails it
// is tried again, later and later; a server that has no IDLE is left to the polling until the network is another one.
class PushServiceIMAP final : public PushService, public platform::NetworkObserver {
 public:
  static PushServiceIMAP* GetInstance() { return platform::Lazy<PushServiceIMAP>::Get(); }

 private:
  friend class platform::Lazy<PushServiceIMAP>;
  struct Idle {
    std::shared_ptr<mail::IMAPIdleOperation> operation;  // null: none waits
    int64_t started_at = 0;                              // ticks
    int quick_ends = 0;                                  // one after the other, without a new mail
    int retry_delay = 0;                                 // seconds; 0: the last one did not fail
    platform::Timer timer;                               // the next one; or, while one waits, see DoIdleInternal
    platform::WeakBinder weak;
  };

  PushServiceIMAP();
  ~PushServiceIMAP() override;
  void DoRegister(int64_t account) override;
  void DoUnregister(int64_t account) override;
  void OnNetworkChanged(platform::ConnectionType type) override;
  void RetryAllNow();
  void RetryNow(int64_t account);

  // is_new: mails may have come while nobody waited.
  void DoIdleInternal(int64_t account, bool is_new);
  void OnIdleDone(int64_t account, mail::ErrorCode code, const mail::IdleResult& news);
  void DidHearNews(int64_t account, Idle* idle, const mail::IdleResult& news);

  notify::AccountNotificationDelegate login_events_;
  notify::MailNotificationDelegate mail_events_;
  notify::ProxyNotificationDelegate proxy_events_;
  std::map<int64_t, Idle> idles_;  // by account
};

}  // namespace qx
