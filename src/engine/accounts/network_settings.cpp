#include "engine/accounts/network_settings.h"

#include <charconv>

#include "model/notify/notification_center.h"
#include "platform/base/command_line.h"
#include "platform/base/log.h"
#include "protocol/config/service_request.h"
#include "protocol/proxy/custom_proxy_manager.h"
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
  platform::Lazy<ProxyChangeRelay>::Get();
}

}  // namespace qx
