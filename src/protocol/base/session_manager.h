#pragma once

#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "platform/base/exit_manager.h"
#include "platform/sockets/network_monitor.h"
#include "protocol/base/session_queue.h"
#include "protocol/proxy/custom_proxy_manager.h"

namespace mail {

// All sessions of the process. Any thread.
class SessionManager : public platform::NetworkObserver, public proxy::CustomProxyChangeObserver {
 public:
  static SessionManager* GetInstance() { return platform::Lazy<SessionManager>::Get(); }

  // Ends resting sessions now and busy ones after their operation; lifts the key's confinement.
  void RemoveSessions(const std::string& key);
  // The user wants something of the server: a login that it has refused is tried now, unless that was done just before.
  void LetLoginBeTried(const SessionInfo& info);
  // The proxy or the network changed: all sessions end, waiting IDLEs connect anew at once, and refused logins may be
  // tried as if the user had asked for it.
  void RemoveAllSessions();

 private:
  friend class platform::Lazy<SessionManager>;
  friend class AsyncMailOperationManager;
  SessionManager();
  ~SessionManager() override;

  std::shared_ptr<SessionQueue> GetQueue(const SessionInfo& info,
                                         const SessionProtocol& protocol);  // null after the shut-down
  std::shared_ptr<SessionQueue> FindQueue(const std::string& key) const;    // null: nobody has asked for it yet
  bool RaisePriority(uint64_t id, int priority);
  void Shutdown();
  void EndThreads();
  void OnNetworkChanged(platform::ConnectionType type) override { RemoveAllSessions(); }
  void OnCustomProxyChanged(const proxy::CustomProxyPtr& proxy) override { RemoveAllSessions(); }
  std::vector<std::shared_ptr<SessionQueue>> GetQueues() const;

  mutable std::mutex lock_;
  std::map<std::string, std::shared_ptr<SessionQueue>> queues_;  // by session key
  bool closed_ = false;
};

}  // namespace mail
