/*
 * Decides which proxy the browser uses. A single ProxyFollower, made at first use, keeps a list of
 * overrides; while it is empty, the user's configuration counts. WebProxyOverride enters itself
 * when it is constructed and leaves when it is destroyed, and each such change runs Apply.
 */
#include "ui/webview/web_proxy.h"

#include <algorithm>
#include <utility>
#include <vector>

#include "platform/base/exit_manager.h"
#include "platform/http/fetcher.h"
#include "protocol/proxy/custom_proxy_manager.h"
#include "shared/thread_manager.h"

namespace ui {
namespace {

using platform::web::WebProxy;

class ProxyFollower final : public proxy::CustomProxyChangeObserver {
 public:
  static ProxyFollower* GetInstance() { return platform::Lazy<ProxyFollower>::Get(); }

  void Add(const WebProxyOverride* owner, const WebProxy& proxy) {
    overrides_.emplace_back(owner, proxy);
    Apply();
  }
  void Remove(const WebProxyOverride* owner) {
    // Found by address and not by position, so overrides may end in any order. When an older one
    // goes, the newest stays in force.
    std::erase_if(overrides_, [owner](const auto& entry) { return entry.first == owner; });
    Apply();
  }

 private:
  friend class platform::Lazy<ProxyFollower>;
  ProxyFollower() {
    proxy::CustomProxyManager::GetInstance()->AddObserver(this);
    Apply();
  }
  ~ProxyFollower() override { proxy::CustomProxyManager::GetInstance()->RemoveObserver(this); }

  void OnCustomProxyChanged(const proxy::CustomProxyPtr&) override {
    // Apply reads overrides_, which belongs to the main thread, so the work is posted there.
    shared::PostTaskToMain([] { GetInstance()->Apply(); });
  }

  void Apply() {
    if (!overrides_.empty()) {
      platform::web::SetProxy(overrides_.back().second);
      return;
    }
    // Without a configuration of the user, the proxy of a fresh Context is set.
    platform::http::Context context;
    if (const auto user = proxy::CustomProxyManager::GetInstance()->GetProxyConfig()) {
      proxy::ApplyCustomProxyToBuilder(&context, *user);
    }
    platform::web::SetProxy(context.proxy);
  }

  std::vector<std::pair<const WebProxyOverride*, WebProxy>> overrides_;
};

}  // namespace

void FollowUserProxy() {
  ProxyFollower::GetInstance();
}

WebProxyOverride::WebProxyOverride(const WebProxy& proxy) {
  ProxyFollower::GetInstance()->Add(this, proxy);
}

WebProxyOverride::~WebProxyOverride() {
  ProxyFollower::GetInstance()->Remove(this);
}

}  // namespace ui
