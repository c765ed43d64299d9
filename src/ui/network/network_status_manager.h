#pragma once

#include <functional>

#include "platform/base/exit_manager.h"
#include "platform/base/observer_list.h"
#include "platform/base/timer.h"
#include "platform/sockets/network_monitor.h"

namespace ui {

// Makes one fact of the system's network changes: offline or online. A network that is back within three seconds was
// never gone. A machine with nothing but its loopback address is offline, unless the client was started with
// --loopback-online. UI thread.
class NetworkStatusManager final : public platform::NetworkObserver {
 public:
  enum State { kOnline = 0, kOffline = 1 };
  class Observer {
   public:
    virtual ~Observer() = default;
    virtual void OnNetworkStatusChanged(bool offline) = 0;
  };

  static NetworkStatusManager* GetInstance() { return platform::Lazy<NetworkStatusManager>::Get(); }

  State GetConnectionState();  // looks afresh, and tells the observers when it has changed
  void AddObserver(Observer* observer) { observers_.Add(observer); }
  void RemoveObserver(Observer* observer) { observers_.Remove(observer); }

  void OnNetworkChanged(platform::ConnectionType type) override;
  void SetProbeForTests(std::function<platform::ConnectionType()> probe) { probe_ = std::move(probe); }

 private:
  friend class platform::Lazy<NetworkStatusManager>;
  NetworkStatusManager();
  ~NetworkStatusManager() override;

  void ActionNetworkChanged();
  void UpdateState();
  void ShowGdprProtocol();

  std::function<platform::ConnectionType()> probe_ = platform::GetConnectionType;
  State state_ = kOnline;
  platform::Timer offline_check_, privacy_notice_;
  platform::ObserverList<Observer> observers_;
};

// An observer for who wants a callback instead of a class.
class NetworkStatusDelegate final : public NetworkStatusManager::Observer {
 public:
  NetworkStatusDelegate() { NetworkStatusManager::GetInstance()->AddObserver(this); }
  ~NetworkStatusDelegate() override { NetworkStatusManager::GetInstance()->RemoveObserver(this); }
  NetworkStatusDelegate(const NetworkStatusDelegate&) = delete;

  std::function<void(bool offline)> network_status_changed;

 private:
  void OnNetworkStatusChanged(bool offline) override {
    if (const auto callback = network_status_changed) callback(offline);
  }
};

}  // namespace ui
