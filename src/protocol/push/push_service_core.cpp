/*
 * Runs two loops, each with its own timer and backoff: logins that fetch credentials, and binds
 * that tell the server of the subscribers. Subscribe starts a login; its success leads through
 * RefreshTokens to RemoteBind, and a bind without unbinds ends in a heartbeat. Failures of binds
 * and heartbeats meet in ProcessRemoteFailureReply, which picks the loop to go on with. Pushed
 * messages take a separate way, from the handler to the classifiers. The state has no lock, so
 * calls must stay on QX_MAIL.
 */
#include "protocol/push/push_service_core.h"

#include <algorithm>

#include "platform/base/ascii.h"
#include "platform/base/command_line.h"
#include "platform/base/log.h"
#include "platform/base/time.h"
#include "protocol/channel/session_manager.h"
#include "protocol/rorav/token_manager.h"
#include "shared/thread_manager.h"

namespace xqp {
namespace {

constexpr int64_t kHeartbeatMs = 300'000;
constexpr int64_t kStableMs = 60'000;  // a bind that has held so long was a good one
constexpr int32_t kLongestPause = 1200;

// The cloud account has no credentials to wait for; a webmail account needs all three.
bool CanBind(const PushSubscriberKey& key, const PushSubscriber& subscriber) {
  return key.type == SubscribeType::kCloud || subscriber.HasCredentials();
}

// An account without an entry in tokens loses its token, so HasCredentials turns false and the
// next Login asks for it.
void UpdateCredentials(const std::map<int64_t, rorav::TokenInfoPtr>& tokens,
                       std::map<PushSubscriberKey, PushSubscriber>* subscribers) {
  for (auto& [key, subscriber] : *subscribers) {
    if (key.type != SubscribeType::kEmail) continue;
    const auto found = tokens.find(key.id);
    if (found == tokens.end()) {
      subscriber.token.clear();  // its names are still needed, to end the subscription
    } else {
      subscriber.uid = found->second->user;
      subscriber.aid = found->second->aid;
      subscriber.token = found->second->auth_token;
    }
  }
}

std::string JoinIds(const std::vector<PushSubscriberKey>& keys) {
  std::string ids;
  for (const PushSubscriberKey& key : keys) ids += (ids.empty() ? "" : ",") + std::to_string(key.id);
  return ids;
}

}  // namespace

// Each pause is the sum of the two before it, capped. From 610 and 987 the sum 1597 becomes 1200,
// so the row ends 610, 987, 1200, 1200. The cap also keeps the sum far from overflow.
int32_t PushRetryBackoff::Next() {
  const int32_t pause = current_;
  current_ = next_;
  next_ = std::min(kLongestPause, pause + next_);
  return pause;
}

// The callbacks are bound through weak_ because the handler is shared with the session manager and
// may outlast the core. weak_ must stay declared before pushes_, as members are initialized in
// that order.
PushServiceCore::PushServiceCore(std::string device_id)
    : device_id_(std::move(device_id)),
      pushes_(std::make_shared<PushPUIOHandler>(
          weak_.Bind([this](const std::shared_ptr<PushResult>& result) { DidReceivePushMessages(result); }),
          weak_.Bind([this] { OnChannelError(); }))) {
  SessionManager::GetInstance()->SetPushHandler(pushes_);
  heartbeat_timer_.StartRepeating(kHeartbeatMs, [this] { RemoteHeartbeat(); });
  platform::NetworkObservers().Add(this);
  LOG(INFO) << "Push started with device id: " << device_id_;
}

PushServiceCore::~PushServiceCore() {
  // The observers were given a plain pointer in the constructor, which must not outlive the
  // object.
  platform::NetworkObservers().Remove(this);
}

void PushServiceCore::Subscribe(const PushSubscriberKey& key) {
  subscribers_.try_emplace(key);
  // An unbind still waiting for this key would otherwise go out in the same request as its bind.
  pending_unbinds_.erase(key);
  // The first pause after a reset is 0, so the new subscriber does not wait out earlier failures.
  login_backoff_.Reset();
  RetryLogin();
}

void PushServiceCore::Unsubscribe(const PushSubscriberKey& key) {
  const auto found = subscribers_.find(key);
  if (found == subscribers_.end()) return;
  // An unbind names a webmail account by its aid; without one there is nothing to send. The copy
  // is kept because the entry itself is erased next.
  if (key.type == SubscribeType::kCloud || !found->second.aid.empty()) pending_unbinds_[key] = found->second;
  subscribers_.erase(found);
  RefreshTokens();
}

void PushServiceCore::RefreshTokens() {
  const auto tokens = rorav::TokenManager::GetInstance()->GetTokens();
  UpdateCredentials(tokens, &subscribers_);
  // Starts the pauses at 0 again, so changed credentials or a new unbind are sent without delay.
  ResetBindRetry();
  RetryRemoteBind();
}

void PushServiceCore::RegisterClassifier(std::shared_ptr<PushMessageClassifier> classifier) {
  classifiers_.push_back(std::move(classifier));
}

void PushServiceCore::Login() {
  std::vector<int64_t> accounts;
  bool has_cloud = false;
  for (const auto& [key, subscriber] : subscribers_) {
    if (key.type == SubscribeType::kCloud) {
      has_cloud = true;
    } else if (!subscriber.HasCredentials()) {
      accounts.push_back(key.id);
    }
  }
  // The cloud account needs no login, so it is bound now and does not wait for the others;
  // RemoteBind skips accounts that lack credentials.
  if (has_cloud) RefreshTokens();
  if (accounts.empty()) return;
  std::make_shared<rorav::LoginGroup>(accounts)->Start(
      weak_.Bind([this, requested = accounts.size()](const std::vector<int64_t>& succeeded) {
        DidLogin(requested, succeeded.size());
      }));
}

// Both can happen: if 2 of 3 accounts log in, those two are bound at once while the third is tried
// again after the next pause.
void PushServiceCore::DidLogin(size_t requested, size_t succeeded) {
  if (succeeded > 0) RefreshTokens();
  if (succeeded < requested) RetryLogin();
}

void PushServiceCore::RetryLogin() {
  // No timer is left running without a network; OnNetworkChanged calls Login when it is back.
  if (platform::GetConnectionType() == platform::ConnectionType::kNone) return;
  const int32_t pause = login_backoff_.Next();
  LOG(INFO) << "RetryLogin: Retry login, current " << pause;
  login_timer_.Start(pause * 1000, [this] { Login(); });
}

void PushServiceCore::RetryRemoteBind() {
  if (platform::GetConnectionType() == platform::ConnectionType::kNone) return;
  // A failure 90 seconds after a good bind starts again with pause 0. After 10 seconds the pauses
  // go on growing, so a server that accepts and soon fails again is not asked without end at full
  // speed. The time is then cleared, so one bind can reset the pauses only once.
  if (bound_at_ && platform::TicksMs() - *bound_at_ > kStableMs) bind_backoff_.Reset();
  bound_at_.reset();
  const int32_t pause = bind_backoff_.Next();
  LOG(INFO) << "RetryRemoteBind: Retry bind, current " << pause;
  bind_timer_.Start(pause * 1000, [this] { RemoteBind(); });
}

void PushServiceCore::BindAgain() {
  if (!bind_request_ && !bind_timer_.IsRunning()) RetryRemoteBind();  // else that is about to happen
}

void PushServiceCore::ResetBindRetry() {
  bind_backoff_.Reset();
  bind_timer_.Stop();
}

bool PushServiceCore::PrepareRemoteRequest(PushBindParam* param) {
  if (subscribers_.empty() && pending_unbinds_.empty()) {
    VLOG(1) << "PrepareRemoteRequest: No Subscriber";
    ResetBindRetry();
    return false;
  }
  param->token = rorav::TokenManager::GetInstance()->GetPushToken();
  // With unbinds alone and no push token the server could not tell whose subscriptions to end, so
  // nothing is sent. A new subscriber may go without a token, as the reply can bring one.
  if (param->token.empty() && subscribers_.empty()) {
    LOG(INFO) << "PrepareRemoteRequest: Empty token and/or subscriber";
    ResetBindRetry();
    return false;
  }
  param->device_type = "Windows";  // the push server knows no other clients
  param->device_token = device_id_;
  return true;
}

void PushServiceCore::Send(const PushBindParam& param, std::shared_ptr<Request>* pending,
                           std::function<void(RequestStatus status, const HeartbeatResult& result)> done) {
  // One request of a kind at a time: a newer one has the fresher state and replaces the older.
  if (*pending) (*pending)->Cancel();
  const auto request = std::make_shared<PushBindRequest>(param);
  *pending = request;
  request->SetResponse(std::make_shared<HeartbeatResponse>());
  // The request is held weakly, since a strong pointer in its own callback could keep it alive.
  request->Start(weak_.Bind([pending, sent = std::weak_ptr(request), done = std::move(done)](
                                RequestStatus status, const std::shared_ptr<JsonResult>& result) {
    if (!*pending || *pending != sent.lock()) return;  // a later one counts
    // Cleared before done runs, because done may send again or call BindAgain, which takes a set
    // bind_request_ for a bind still under way.
    pending->reset();
    done(status, static_cast<const HeartbeatResult&>(*result));
  }));
}

void PushServiceCore::RemoteBind() {
  PushBindParam param;
  if (!PrepareRemoteRequest(&param)) return;
  if (param.token.empty()) pending_unbinds_.clear();  // a server that does not know this client knows none of them

  // With one unbind and two binds this is false and keys holds three. Once that succeeds, a second
  // request carries just the two binds.
  const bool bind_only = pending_unbinds_.empty();
  std::vector<PushSubscriberKey> keys;
  for (const auto& [key, subscriber] : pending_unbinds_) {
    // The token stays empty, as ToJson does not write it for an unbind.
    param.unbind.push_back({key.type, subscriber.uid, subscriber.aid, ""});
    keys.push_back(key);
  }
  for (auto& [key, subscriber] : subscribers_) {
    if (!CanBind(key, subscriber)) continue;
    param.bind.push_back({key.type, subscriber.uid, subscriber.aid, subscriber.token});
    keys.push_back(key);
  }
  // Subscribers exist but none has credentials yet. No timer is set here; a successful login comes
  // back through RefreshTokens.
  if (keys.empty()) {
    LOG(INFO) << "RemoteBind: No subscribers to bind";
    return;
  }
  LOG(INFO) << "RemoteBind: IDs to (un)bind [" << JoinIds(keys) << "]";
  Send(param, &bind_request_, [this, bind_only, keys](RequestStatus status, const HeartbeatResult& result) {
    DidRemoteBind(bind_only, keys, status, result);
  });
}

void PushServiceCore::DidRemoteBind(bool bind_only, const std::vector<PushSubscriberKey>& keys, RequestStatus status,
                                    const HeartbeatResult& result) {
  const bool was_answered = result.error_domain != kChannelErrorDomain;
  // Any answer, even a refusal, settles the unbinds. After a channel error they are kept and go
  // out with the next bind.
  if (!bind_only && was_answered) {
    for (const PushSubscriberKey& key : keys) pending_unbinds_.erase(key);
  }
  if (status != RequestStatus::kSuccess) {
    LOG(WARNING) << "DidRemoteBind: NOT all success, bind = " << (bind_only ? 1 : 0);
    return ProcessRemoteFailureReply(result);
  }
  LOG(INFO) << "DidRemoteBind: Bind all ok";
  // Stored first, so the bind or heartbeat that follows already carries it.
  if (!result.token.empty()) rorav::TokenManager::GetInstance()->UpdatePushToken(result.token);
  // If only unbinds were left, PrepareRemoteRequest now finds nothing to tell and the chain ends.
  if (!bind_only) return RemoteBind();
  bound_at_ = platform::TicksMs();
  const bool all_logged_in =
      std::ranges::all_of(subscribers_, [](const auto& entry) { return CanBind(entry.first, entry.second); });
  if (all_logged_in) login_backoff_.Reset();
  std::vector<std::string> uids;
  for (const PushSubscriberKey& key : keys) {
    // The subscriber may have gone while the request was under way.
    const auto found = subscribers_.find(key);
    if (found == subscribers_.end()) continue;
    if (key.type == SubscribeType::kEmail) uids.push_back(found->second.uid);
  }
  // Told once for each break, and only after a bind has succeeded, so the uids are those the
  // server has accepted.
  if (std::exchange(was_broken_, false)) {
    for (const auto& classifier : classifiers_) classifier->AfterBreak(uids);
  }
  RemoteHeartbeat();
}

void PushServiceCore::RemoteHeartbeat() {
  PushBindParam param;
  if (!PrepareRemoteRequest(&param)) return;
  // As a good heartbeat gets no answer, the previous one is usually still pending here and Send
  // cancels it.
  Send(param, &heartbeat_request_, [this](RequestStatus status, const HeartbeatResult& result) {
    LOG(INFO) << "DidRemoteHeartbeat: Heartbeat reply received";
    if (status != RequestStatus::kSuccess) ProcessRemoteFailureReply(result);
  });
}

void PushServiceCore::ProcessRemoteFailureReply(const HeartbeatResult& result) {
  auto* const tokens = rorav::TokenManager::GetInstance();
  if (result.error_domain == kHeartbeatErrorDomain && result.error_code == kInvalidPushToken) {
    LOG(ERROR) << "ProcessRemoteFailureReply: Invalid token";
    // With the token empty, the next request goes out without one and can be given a new one. The
    // unbinds belonged to the old token and go with it.
    tokens->UpdatePushToken("");
    pending_unbinds_.clear();
  }
  bool has_refused = false;
  for (auto& [key, subscriber] : subscribers_) {
    // ReadFailures gives "" for a failure without a uid, which must not match an account that has
    // no login yet.
    if (key.type != SubscribeType::kEmail || subscriber.uid.empty()) continue;
    if (std::ranges::count(result.failed_uids, subscriber.uid) == 0) continue;
    tokens->Refresh(key.id);
    // Emptied credentials make Login pick this account up again.
    subscriber = {};
    has_refused = true;
  }
  if (has_refused) {
    // The bind follows from DidLogin once a login succeeds; binding now would leave the refused
    // accounts out.
    RetryLogin();
  } else {
    BindAgain();
  }
}

void PushServiceCore::OnChannelError() {
  was_broken_ = true;
  BindAgain();
}

void PushServiceCore::OnNetworkChanged(platform::ConnectionType type) {
  if (type == platform::ConnectionType::kNone) return;
  was_broken_ = true;
  ResetBindRetry();
  RetryRemoteBind();
  // Also needed besides the bind, since RetryLogin gives up while there is no network.
  Login();
}

void PushServiceCore::DidReceivePushMessages(const std::shared_ptr<PushResult>& result) {
  for (PushMessage& message : result->messages) {
    for (const auto& classifier : classifiers_) {
      // The first classifier to take a message keeps it, so the order of registration counts.
      if (classifier->Classify(&message)) break;
    }
  }
  // Called after the whole batch, so that names from several messages reach the callbacks
  // together.
  for (const auto& classifier : classifiers_) classifier->Stop();
}

}  // namespace xqp
