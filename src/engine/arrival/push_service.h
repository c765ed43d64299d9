#pragma once

#include <cstdint>
#include <functional>
#include <set>

#include "model/notify/delegates.h"
#include "platform/base/exit_manager.h"
#include "platform/base/timer.h"

namespace qx {

// Says when it is time to look for new mail in the accounts of one kind: every five minutes, whatever else tells of it.
// A derived service adds push. UI thread.
class PushService {
 public:
  using Callback = std::function<void(int64_t account)>;

  void SetPollCallback(Callback callback) { poll_callback_ = std::move(callback); }
  void SetPollInterval(int64_t ms) { poll_interval_ = ms; }  // before the first account; tests do not wait so long
  void Register(int64_t account);
  void Unregister(int64_t account);
  bool IsRegistered(int64_t account) const { return accounts_.contains(account); }

 protected:
  explicit PushService(entity::AccountKind account_kind);
  virtual ~PushService() = default;
  virtual void DoRegister(int64_t account) {}
  virtual void DoUnregister(int64_t account) {}
  const std::set<int64_t>& accounts() const { return accounts_; }

 private:
  void StartPoll();

  const entity::AccountKind account_kind_;
  std::set<int64_t> accounts_;
  Callback poll_callback_;
  int64_t poll_interval_ = 300'000;
  platform::Timer timer_;
  notify::AccountNotificationDelegate account_events_;
};

class PushServicePOP final : public PushService {
 public:
  static PushServicePOP* GetInstance() { return platform::Lazy<PushServicePOP>::Get(); }

 private:
  friend class platform::Lazy<PushServicePOP>;
  PushServicePOP() : PushService(entity::kPop) {}
};

}  // namespace qx
