#pragma once

// Every HTTP request of the client is an http::URLRequest (protocol/http/), never a bare Fetcher, which would pass the
// user's proxy. proxy::CustomProxyManager knows that proxy; a change holds for each request and mail operation from
// then on, and reaches windows through notify::ProxyNotification. A proxy that fails is never passed by, and that of
// the command line goes with a relaunch (proxy::WithCommandLineProxy). Redirects are followed, also from https to http:
// a request whose answer must be trusted calls SetStayEncrypted. The browser engine has a proxy of its own
// (platform::web::SetProxy), which whoever loads pages from outside must set.

#include <functional>
#include <map>
#include <memory>
#include <mutex>

#include "platform/base/exit_manager.h"
#include "platform/base/observer_list.h"
#include "protocol/proxy/custom_proxy.h"

namespace platform {
class CommandLine;
}

namespace platform::http {
struct Context;
}

namespace proxy {

using CustomProxyPtr = std::shared_ptr<const CustomProxy>;

// --qx-proxy-server=kind:server[:user:password][:port]. Its value never goes into a log.
inline constexpr char kProxyServerSwitch[] = "qx-proxy-server";

class CustomProxyChangeObserver {
 public:
  virtual ~CustomProxyChangeObserver() = default;
  // On the thread that made the change. It may read the manager, and must not wait for another thread. Null: none.
  virtual void OnCustomProxyChanged(const CustomProxyPtr& proxy) = 0;
};

// Knows the proxy that all traffic takes: that of the command line, else the one of the kind that the user has chosen.
// Keeps one configuration for each kind, and stores them and the choice in app.db. Any thread.
class CustomProxyManager {
 public:
  static CustomProxyManager* GetInstance() { return platform::Lazy<CustomProxyManager>::Get(); }

  // They hear whenever GetProxyConfig has another answer.
  void AddObserver(CustomProxyChangeObserver* observer);
  void RemoveObserver(CustomProxyChangeObserver* observer);

  CustomProxyPtr GetProxyConfig() const;  // the one in use; null: none
  bool HasProxy() const { return GetProxyConfig() != nullptr; }
  CustomProxyPtr GetProxyConfigOfKind(int kind) const;  // null: the user has entered none

  void ApplyProxy(int kind);  // CustomProxy::kNone: connect directly
  void SetProxyConfig(CustomProxyPtr proxy, bool make_current);
  bool InitializeFromDB();  // QX_DB. False: app.db is not open

  bool HasCommandLineProxy() const { return command_line_proxy_ != nullptr; }
  void SetCommandLineProxyEnabled(bool enabled);

 private:
  friend class platform::Lazy<CustomProxyManager>;
  CustomProxyManager();

  void Change(const std::function<void()>& change);  // runs it under `lock_`, then tells the observers

  const CustomProxyPtr command_line_proxy_;

  mutable std::mutex lock_;  // guards this group
  bool command_line_proxy_enabled_ = true;
  int choice_ = CustomProxy::kNone;
  std::map<int, CustomProxyPtr> kinds_;

  // Taken before `lock_`: changes are told in the order in which they were made, and no reader waits for an observer.
  std::recursive_mutex change_lock_;
  platform::ObserverList<CustomProxyChangeObserver> observers_;
};

CustomProxyPtr ParseCommandLineProxy(std::string_view value);  // null: it names none
// For a client that starts itself anew, and would else connect directly from then on.
platform::CommandLine WithCommandLineProxy(platform::CommandLine line);
void ApplyCustomProxyToBuilder(platform::http::Context* context, const CustomProxy& proxy);
CustomProxyPtr ToXqpProxyRecord(CustomProxyPtr proxy);  // as the channel takes it; null: connect directly

}  // namespace proxy
