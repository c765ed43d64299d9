#pragma once

#include <compare>
#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "platform/base/timer.h"
#include "platform/base/weak.h"
#include "platform/sockets/network_monitor.h"
#include "protocol/push/push_bind_request.h"
#include "protocol/push/push_message_classifier.h"
#include "protocol/push/push_pu_io_handler.h"

namespace xqp {

struct PushSubscriberKey {
  SubscribeType type = SubscribeType::kEmail;
  int64_t id = 0;  // of the account; the cloud account has -1

  auto operator<=>(const PushSubscriberKey&) const = default;
};

struct PushSubscriber {
  bool HasCredentials() const { return !uid.empty() && !aid.empty() && !token.empty(); }

  std::string uid, aid, token;  // of the account's login; the cloud account has none
};

// The pauses between attempts: 0, 1, 1, 2, 3, 5 … 1200 seconds.
class PushRetryBackoff {
 public:
  int32_t Next();
  void Reset() { *this = {}; }

 private:
  int32_t current_ = 0, next_ = 1;
};

// Keeps the push server knowing who wants to hear what, and brings what it tells to the classifiers. Lives on
// QX_MAIL.
//
// A bind that also ends subscriptions is followed by one that does not; only that counts.
class PushServiceCore final : public platform::NetworkObserver {
 public:
  explicit PushServiceCore(std::string device_id);
  ~PushServiceCore() override;

  void Subscribe(const PushSubscriberKey& key);
  void Unsubscribe(const PushSubscriberKey& key);
  void RefreshTokens();
  void RegisterClassifier(std::shared_ptr<PushMessageClassifier> classifier);

 private:
  using Subscribers = std::map<PushSubscriberKey, PushSubscriber>;

  void Login();
  void DidLogin(size_t requested, size_t succeeded);
  void RetryLogin();
  void RetryRemoteBind();
  void BindAgain();  // after a failure
  void ResetBindRetry();

  bool PrepareRemoteRequest(PushBindParam* param);  // false: there is nothing to tell
  void RemoteBind();
  void DidRemoteBind(bool bind_only, const std::vector<PushSubscriberKey>& keys, RequestStatus status,
                     const HeartbeatResult& result);
  void RemoteHeartbeat();
  void ProcessRemoteFailureReply(const HeartbeatResult& result);
  void Send(const PushBindParam& param, std::shared_ptr<Request>* pending,
            std::function<void(RequestStatus status, const HeartbeatResult& result)> done);

  void DidReceivePushMessages(const std::shared_ptr<PushResult>& result);
  void OnChannelError();
  void OnNetworkChanged(platform::ConnectionType type) override;

  const std::string device_id_;
  Subscribers subscribers_;
  Subscribers pending_unbinds_;  // gone here, but not yet at the server
  std::vector<std::shared_ptr<PushMessageClassifier>> classifiers_;
  std::shared_ptr<Request> bind_request_, heartbeat_request_;
  PushRetryBackoff login_backoff_, bind_backoff_;
  bool was_broken_ = false;          // since the last bind
  std::optional<int64_t> bound_at_;  // TicksMs of the last bind, when all has been well since
  platform::WeakBinder weak_;
  std::shared_ptr<PushPUIOHandler> pushes_;
  platform::Timer login_timer_, bind_timer_, heartbeat_timer_;
};

}  // namespace xqp
