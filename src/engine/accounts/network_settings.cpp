#include "engine/accounts/network_settings.h"

#include <charconv>
#include <chrono>
#include <future>

#include "model/notify/notification_center.h"
#include "platform/base/command_line.h"
#include "platform/base/log.h"
#include "platform/sockets/blocking_stream.h"
#include "protocol/base/session_services.h"
#include "protocol/config/service_request.h"
#include "protocol/proxy/proxy_manager.h"
#include "shared/service_settings.h"
#include "shared/thread_manager.h"

namespace qx {
namespace {

using proxy::CustomProxyManager;

// Brings changes of the proxy, made on any thread, to the UI thread.
class ProxyChangeRelay final : public proxy::CustomProxyChangeObserver {
 public:
  ProxyChangeRelay() { CustomProxyManager::GetInstance()->AddObserver(this); }
  ~ProxyChangeRelay() override { CustomProxyManager::GetInstance()->RemoveObserver(this); }

 private:
  void OnCustomProxyChanged(const proxy::CustomProxyPtr& proxy) override {
    shared::PostTaskToMain([has_proxy = proxy != nullptr] {
      notify::ProxyNotification::GetList()->Notify(&notify::ProxyNotificationObserver::OnCustomProxyChanged, has_proxy);
    });
  }
};

void DelayCommandLineProxy(const std::string& value) {
  uint32_t seconds = 30;
  std::from_chars(value.data(), value.data() + value.size(), seconds);
  LOG(INFO) << "Delay " << seconds << " seconds to take command line proxy effect.";
  CustomProxyManager::GetInstance()->SetCommandLineProxyEnabled(false);
  shared::PostDelayedTask(
      shared::QX_MAIN, [] { CustomProxyManager::GetInstance()->SetCommandLineProxyEnabled(true); },
      seconds * int64_t{1000});
}

// The user's own proxy, else the relay that some users need to reach this service.
proxy::CustomProxyPtr FindProxy(const mail::SessionInfo& info, platform::Canceller* canceller) {
  constexpr int kSeconds = 10;
  const proxy::CustomProxyPtr own = CustomProxyManager::GetInstance()->GetProxyConfig();
  if (own || !proxy::IsGmailAccount(info.user())) return own;
  const auto answer = std::make_shared<std::promise<AppProxyConfigPtr>>();
  std::future<AppProxyConfigPtr> relay = answer->get_future();
  const bool asked = shared::PostTaskToMain([answer, user = info.user()] {
    AutoProxyManager::GetInstance()->QueryProxyConfig(
        user, 1, [answer](const AppProxyConfigPtr& config) { answer->set_value(config); });
  });
  for (int i = 0; asked && i < kSeconds * 20 && !canceller->cancelled(); ++i) {
    if (relay.wait_for(std::chrono::milliseconds(50)) == std::future_status::ready) {
      return proxy::ToCustomProxy(relay.get());
    }
  }
  return nullptr;
}

}  // namespace

void LoadProxySettings() {
  constexpr char kDelaySwitch[] = "delay-use-cmd-proxy";
  const platform::CommandLine& line = platform::CommandLine::ForProcess();
  CustomProxyManager* const manager = CustomProxyManager::GetInstance();
  if (manager->HasCommandLineProxy() && line.Has(kDelaySwitch)) DelayCommandLineProxy(line.Value(kDelaySwitch));
  manager->InitializeFromDB();
}

void ApplyNetworkSettings() {
  using protocol::Service;
  protocol::SetServiceEndpoint(Service::kAppTrack, shared::GetServiceText("web_services.app_track"));
  protocol::SetServiceEndpoint(Service::kAppConfig, shared::GetServiceText("web_services.app_config"));
  protocol::SetServiceEndpoint(Service::kClientApi, shared::GetServiceText("web_services.client_api"));
  protocol::SetServiceEndpoint(Service::kMailServerSettings,
                               shared::GetServiceText("web_services.mail_server_settings"));
  protocol::SetServiceEndpoint(Service::kProxyLocate, shared::GetServiceText("web_services.proxy_locate"));
  protocol::SetServiceEndpoint(Service::kDownloads, shared::GetServiceText("web_services.downloads"));
  platform::Lazy<ProxyChangeRelay>::Get();
  mail::GetSessionServices().find_proxy = FindProxy;
}

}  // namespace qx
