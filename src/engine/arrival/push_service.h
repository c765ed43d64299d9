#pragma once

#include <cstdint>
#include <functional>
#include <set>

#include "model/notify/delegates.h"
#include "platform/base/timer.h"

namespace qx {

// Says when it is time to look for new mail in the accounts of one protocol: every five minutes, whatever else tells of
// it. A derived service adds push. UI thread.
class PushService {
 public:
  using Callback = std::function<void(int64_t account)>;
  PushService();
  virtual ~PushService() = default;

  void SetPushCallback(Callback callback) { push_callback_ = std::move(callback); }
  void SetPollCallback(Callback callback) { poll_callback_ = std::move(callback); }
  void SetPollInterval(int64_t ms) { poll_interval_ = ms; }  // before the first account; tests do not wait so long
  void Register(int64_t account);
  void Unregister(int64_t account);
  bool IsRegistered(int64_t account) const { return accounts_.contains(account); }

 protected:
  virtual void DoRegister(int64_t account) {}
  virtual void DoUnregister(int64_t account) {}
  void Push(int64_t account) const;  // its server has told of something
  const std::set<int64_t>& accounts() const { return accounts_; }

 private:
  void StartPoll();

  std::set<int64_t> accounts_;
  Callback push_callback_, poll_callback_;
  int64_t poll_interval_ = 300'000;
  platform::Timer timer_;
  notify::AccountNotificationDelegate account_events_;
};

}  // namespace qx
