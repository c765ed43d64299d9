#include "ui/network/proxy_check.h"

#include <charconv>
#include <tuple>

#include "model/cache/accounts.h"
#include "model/lookup/session_info.h"
#include "model/notify/notification_center.h"
#include "platform/base/worker_pool.h"
#include "protocol/base/proxy_tunnel.h"
#include "protocol/proxy/custom_proxy_manager.h"
#include "shared/service_settings.h"

namespace ui {
namespace {

struct Target {
  std::string host;
  uint16_t port = 443;
};

Target GetServerOfFirstAccount() {
  for (const int64_t account : cache::GetAccountIds()) {
    if (const mail::SessionInfoPtr info = qx::CreateReceivingSessionInfo(account)) return {info->host(), info->port()};
  }
  return {};
}

Target GetTarget() {
  const std::string given = shared::GetServiceText("proxy_test");
  if (given.empty()) return GetServerOfFirstAccount();
  Target target;
  const size_t colon = given.find(':');
  target.host = given.substr(0, colon);
  if (colon != std::string::npos) std::from_chars(&given[colon + 1], given.data() + given.size(), target.port);
  return target;
}

proxy::CustomProxyPtr GetProxyInUse() {
  return proxy::CustomProxyManager::GetInstance()->GetProxyConfig();
}

}  // namespace

// A proxy that does not answer takes ten seconds for each step; no file should wait for that.
void TestProxyValidity(const proxy::CustomProxy& proxy, std::function<void(int result)> reply) {
  platform::WorkerPool::PostForResult(
      [proxy, target = GetTarget()] {
        if (!target.host.empty()) return mail::TestProxyAvailable(target.host, target.port, proxy);
        // Its own machine. Whether it leads there or not, it has taken the login.
        const int result = mail::TestProxyAvailable("localhost", target.port, proxy);
        return result == static_cast<int>(mail::ProxyResult::Refused) ? static_cast<int>(mail::ProxyResult::Ok)
                                                                      : result;
      },
      std::move(reply));
}

void CheckProxyValidity(std::function<void(ProxyValidity validity)> done) {
  const auto tested = GetProxyInUse();
  if (!tested || GetTarget().host.empty()) return done ? done(ProxyValidity::kNoProxy) : void();
  TestProxyValidity(*tested, [tested, done = std::move(done)](int result) {
    // What is known of a proxy that the user has given up meanwhile would show a tip that nothing takes away.
    if (const auto now = GetProxyInUse(); !now || !ProxySettingsEqual(*now, *tested)) return CheckProxyValidity(done);
    using Observer = notify::ProxyNotification::Observer;
    const bool works = result == static_cast<int>(mail::ProxyResult::Ok);
    if (done) done(works ? ProxyValidity::kWorks : ProxyValidity::kBroken);
    notify::ProxyNotification::GetList()->Notify(works ? &Observer::OnProxyConnected : &Observer::OnProxyDisconnected);
  });
}

bool ProxySettingsEqual(const proxy::CustomProxy& a, const proxy::CustomProxy& b) {
  return std::tie(a.type, a.server, a.port, a.username, a.password) ==
         std::tie(b.type, b.server, b.port, b.username, b.password);
}

}  // namespace ui
