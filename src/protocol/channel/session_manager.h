#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "platform/base/exit_manager.h"
#include "platform/sockets/network_monitor.h"
#include "protocol/channel/channel.h"
#include "protocol/channel/key_store.h"
#include "protocol/channel/locate_manager.h"
#include "protocol/proxy/custom_proxy_manager.h"

namespace xqp {

// Whether this installation knows services that are reached over the channel. Without them every request fails, so
// nobody should ask, and what needs one is not offered. Any thread.
bool HasChannelServices();

// Owns the channels, and finds or makes one for each request. A channel serves one request at a time and the next of
// the same key after it; those of some services serve several at once. After a change of the proxy or the network no
// request gets an old one. Lives on QX_MAIL.
class SessionManager final : public proxy::CustomProxyChangeObserver, public platform::NetworkObserver {
 public:
  // channel: null for a code above 0
  using AcquireCallback = std::function<void(const std::shared_ptr<Channel>& channel, int32_t code)>;

  static SessionManager* GetInstance() { return platform::Lazy<SessionManager>::Get(); }

  void Startup();
  void Shutdown();  // answers all that wait

  // flags: AcquireFlags. host: "name:port"; "": that which serves the user. Any thread; the answer comes on QX_MAIL,
  // later. False: that does not run, and no answer comes.
  bool AcquireChannel(const ChannelKey& key, int32_t flags, const std::string& host, AcquireCallback callback);

  // Gets what comes without being asked for, on every channel of the push service. DidPUError tells that one has ended.
  void SetPushHandler(std::weak_ptr<PUIOHandler> handler);

 private:
  friend class platform::Lazy<SessionManager>;
  struct Entry {
    std::shared_ptr<Channel> channel;
    bool connected = false;
    bool retired = false;                  // gets no new requests
    std::vector<AcquireCallback> waiting;  // for the connection
  };
  SessionManager() = default;
  ~SessionManager() override;

  void Acquire(const ChannelKey& key, int32_t flags, const std::string& host, AcquireCallback callback);
  bool TryReuseChannel(const ChannelKey& key, AcquireCallback* callback);
  void CreateNewChannel(const ChannelKey& key, const std::string& host, AcquireCallback callback);
  void DidConnectChannel(int id, int32_t code);
  void ReleaseChannel(int id);
  void CloseChannel(int id);
  void RetireChannels();

  void OnCustomProxyChanged(const proxy::CustomProxyPtr& proxy) override;
  void OnNetworkChanged(platform::ConnectionType type) override;

  bool running_ = false;
  bool has_keys_ = false;
  std::vector<platform::Task> waiting_for_keys_;
  KeyStore keys_;
  LocateManager locate_;
  std::map<int, Entry> channels_;
  int last_id_ = 0;
  std::weak_ptr<PUIOHandler> push_handler_;
};

}  // namespace xqp
