/*
 * Finds a channel for a request among those it has, or makes a new one. AcquireChannel moves the
 * request to QX_MAIL, where it waits until the keys are loaded, tries the map, and otherwise goes
 * on to a given or located host and opens a connection. DidConnectChannel then answers those who
 * wait for it. Ids are not used twice, and the tasks that release or close a channel carry just
 * the id, so one that comes late finds no entry and does nothing.
 */
#include "protocol/channel/session_manager.h"

#include <charconv>

#include "platform/base/log.h"
#include "shared/service_settings.h"
#include "shared/thread_check.h"
#include "shared/thread_manager.h"

namespace xqp {
namespace {

constexpr int64_t kPushReadTimeoutMs = 900'000;

// "name:port", "[2001:db8::1]:port"
ChannelConfig MakeConfig(const std::string& address, const ChannelKey& key) {
  // Without a colon the whole text is the host and the port stays 0. It also stays 0 when
  // from_chars finds no number or one above 65535.
  ChannelConfig config;
  const size_t colon = address.rfind(':');
  config.host = address.substr(0, colon);
  // In "[2001:db8::1]:443" the last colon is at 13, so the 11 characters from position 1 are the
  // bare address.
  if (config.host.starts_with('[') && config.host.ends_with(']')) config.host = config.host.substr(1, colon - 2);
  if (colon != address.npos) std::from_chars(&address[colon] + 1, address.data() + address.size(), config.port);
  if (key.service == kPushService) config.read_timeout_ms = kPushReadTimeoutMs;
  // Taken once, when the channel is made. An open one keeps its old proxy, so a change has to
  // retire it.
  config.proxy = proxy::ToXqpProxyRecord(proxy::CustomProxyManager::GetInstance()->GetProxyConfig());
  return config;
}

// Whether nothing is lost with it. The heartbeats of the push service wait for an answer for ever.
bool MayEnd(const Channel& channel) {
  return channel.key().service == kPushService || channel.IsIdle();
}

}  // namespace

bool HasChannelServices() {
  return !shared::GetServiceText("channel.session_key").empty() &&
         (!shared::GetServiceText("channel.locate_name").empty() ||
          !shared::GetServiceText("channel.locate_last_address").empty());
}

SessionManager::~SessionManager() = default;

void SessionManager::Startup() {
  shared::CheckThread(shared::QX_MAIL);
  if (std::exchange(running_, true)) return;
  proxy::CustomProxyManager::GetInstance()->AddObserver(this);
  platform::NetworkObservers().Add(this);
}

void SessionManager::Shutdown() {
  // Has to come first: the tasks and callbacks below may ask again, and Acquire refuses them by
  // this flag.
  if (!std::exchange(running_, false)) return;
  LOG(INFO) << "Closing XQP session manager...";
  proxy::CustomProxyManager::GetInstance()->RemoveObserver(this);
  platform::NetworkObservers().Remove(this);
  // Each task runs Acquire once more, which now answers kTcpFailed.
  for (platform::Task& task : std::exchange(waiting_for_keys_, {})) task();
  locate_.Stop();
  // The map is emptied before anybody is called, so a callback cannot meet a half-closed entry.
  // The temporary keeps the channels alive until the loop ends.
  for (auto& [id, entry] : std::exchange(channels_, {})) {
    for (const AcquireCallback& callback : entry.waiting) callback(nullptr, kTcpFailed);
    entry.channel->Close();
  }
}

bool SessionManager::AcquireChannel(const ChannelKey& key, int32_t flags, const std::string& host,
                                    AcquireCallback callback) {
  return shared::PostTaskToMail([this, key, flags, host, callback = std::move(callback)]() mutable {
    Acquire(key, flags, host, std::move(callback));
  });
}

void SessionManager::Acquire(const ChannelKey& key, int32_t flags, const std::string& host, AcquireCallback callback) {
  if (!running_) return callback(nullptr, kTcpFailed);
  if (!has_keys_) {
    waiting_for_keys_.push_back([this, key, flags, host, callback = std::move(callback)]() mutable {
      Acquire(key, flags, host, std::move(callback));
    });
    // The first one to wait starts the load; those after it only queue.
    if (waiting_for_keys_.size() > 1) return;
    return keys_.Load([this] {
      // Set before the tasks run, or Acquire would put each of them back into the queue.
      has_keys_ = true;
      for (platform::Task& task : std::exchange(waiting_for_keys_, {})) task();
    });
  }
  if ((flags & kReuseChannel) && TryReuseChannel(key, &callback)) return;
  if (!(flags & kCreateChannel)) {
    LOG(WARNING) << "XQP channel can't be reused.";
    return callback(nullptr, kNoChannel);
  }
  if (!host.empty()) return CreateNewChannel(key, host, std::move(callback));
  locate_.Locate(key, [this, key, flags, callback = std::move(callback)](const std::string& located) mutable {
    // Locating takes time, and Shutdown may have come meanwhile.
    if (located.empty() || !running_) return callback(nullptr, kNotLocated);
    if ((flags & kReuseChannel) && TryReuseChannel(key, &callback)) return;  // another has made it meanwhile
    CreateNewChannel(key, located, std::move(callback));
  });
}

// True: the callback was called, or moved to an entry that will call it. False: it is untouched,
// and the caller still has to answer with it.
bool SessionManager::TryReuseChannel(const ChannelKey& key, AcquireCallback* callback) {
  for (auto& [id, entry] : channels_) {
    const auto channel = entry.channel;
    if (entry.retired || channel->key() != key || channel->IsClosed()) continue;
    // A stale one is closed and the search goes on. While connecting, a channel takes further
    // requests only if its key is shared; once connected, an unshared one has to be idle.
    if (channel->IsStale()) {
      channel->Close();
    } else if (!entry.connected && key.IsShared()) {
      entry.waiting.push_back(std::move(*callback));
      return true;
    } else if (entry.connected && (key.IsShared() || channel->IsIdle())) {
      (*callback)(channel, kAcquired);
      return true;
    }
  }
  return false;
}

void SessionManager::CreateNewChannel(const ChannelKey& key, const std::string& host, AcquireCallback callback) {
  const int id = ++last_id_;
  // These come while the channel is at work, so it stays until that is done.
  const Channel::Events events = {
      .released = [this](int id) { shared::PostTaskToMail([this, id] { ReleaseChannel(id); }); },
      .closed = [this](int id) { shared::PostTaskToMail([this, id] { CloseChannel(id); }); }};
  const auto channel = std::make_shared<Channel>(id, key, MakeConfig(host, key), &keys_, events);
  if (key.service == kPushService) channel->SetPushHandler(push_handler_);
  Entry& entry = channels_[id];
  entry.channel = channel;
  // The entry is complete before Open, so DidConnectChannel finds it and its first waiter however
  // soon the answer comes.
  entry.waiting.push_back(std::move(callback));
  channel->Open([this, id](int32_t code) { DidConnectChannel(id, code); });
}

void SessionManager::DidConnectChannel(int id, int32_t code) {
  VLOG(1) << "XQP did connect channel " << id << " result " << code;
  Entry& entry = channels_[id];
  const auto channel = entry.channel;
  // Taken out of the entry first, so nobody can be answered twice.
  const auto waiting = std::exchange(entry.waiting, {});
  entry.connected = code == kAcquired;
  if (!entry.connected) {
    locate_.Forget(channel->key());
    // This runs inside a call from the channel. The local pointer goes on return, so the map keeps
    // the channel alive until the posted task erases it.
    shared::PostTaskToMail([this, id] { CloseChannel(id); });
  }
  for (const AcquireCallback& callback : waiting) callback(entry.connected ? channel : nullptr, code);
}

void SessionManager::ReleaseChannel(int id) {
  const auto found = channels_.find(id);
  // Checked again here, because the channel may have gone or taken up work since the task was
  // posted. One that is not retired stays open for the next request.
  if (found != channels_.end() && found->second.retired && MayEnd(*found->second.channel)) {
    found->second.channel->Close();
  }
}

void SessionManager::CloseChannel(int id) {
  channels_.erase(id);
}

// Free channels end soon. Busy ones finish their work first and end through their released event.
void SessionManager::RetireChannels() {
  for (auto& [id, entry] : channels_) {
    entry.retired = true;
    // One that is still connecting is left alone, since its waiters are owed an answer and will
    // get this channel.
    const bool is_free = entry.connected && MayEnd(*entry.channel);
    if (is_free) shared::PostTaskToMail([this, id] { ReleaseChannel(id); });
  }
}

// Reaches only channels made from now on; CreateNewChannel hands it over once.
void SessionManager::SetPushHandler(std::weak_ptr<PUIOHandler> handler) {
  push_handler_ = std::move(handler);
}

void SessionManager::OnCustomProxyChanged(const proxy::CustomProxyPtr&) {
  shared::PostTaskToMail([this] { RetireChannels(); });
}

void SessionManager::OnNetworkChanged(platform::ConnectionType type) {
  // Losing the network retires nothing. The channels go when another connection appears.
  if (type == platform::ConnectionType::kNone) return;
  locate_.ForgetAll();
  RetireChannels();
}

}  // namespace xqp
