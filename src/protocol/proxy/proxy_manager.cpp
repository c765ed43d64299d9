#include "protocol/proxy/proxy_manager.h"

#include "platform/base/ascii.h"
#include "platform/base/log.h"
#include "platform/base/time.h"
#include "shared/version.h"

void AutoProxyManager::Init() {
  std::lock_guard guard(lock_);
  home_ = platform::TaskRunner::Current();
}

void AutoProxyManager::Shutdown() {
  {
    std::lock_guard guard(lock_);
    home_.reset();
  }
  running_.clear();
  for (const auto& [key, callbacks] : std::exchange(waiting_, {})) {
    for (const Callback& callback : callbacks) callback(nullptr);
  }
}

void AutoProxyManager::QueryProxyConfig(const std::string& account, int type, Callback callback) {
  VLOG(2) << "Proxy query " << account << " type " << type;
  const Callback answer = [caller = platform::TaskRunner::Current(),
                           callback = std::move(callback)](const AppProxyConfigPtr& config) {
    caller->Post([callback, config] { callback(config); });
  };
  std::unique_lock guard(lock_);
  const std::shared_ptr<platform::TaskRunner> home = home_;
  guard.unlock();
  if (account.empty() || !home || !home->Post([this, key = Key(account, type), answer] { Query(key, answer); })) {
    answer(nullptr);
  }
}

void AutoProxyManager::Query(const Key& key, Callback callback) {
  const AppProxyConfigPtr known = Find(key);
  const auto blocked = blocked_.find(key);
  const bool may_ask = blocked == blocked_.end() || blocked->second <= platform::TicksMs();
  VLOG(2) << "Proxy check " << key.first << " type " << key.second << " config " << (known != nullptr) << " retry "
          << may_ask << " query " << (!known && may_ask);
  if (known || !may_ask) return callback(known);
  waiting_[key].push_back(std::move(callback));
  std::unique_ptr<ProxyConfigQuery>& query = running_[key];
  if (query) return;
  query = std::make_unique<ProxyConfigQuery>(key.first, platform::NowSeconds(), key.second);
  query->Start([this, key](bool failed, const AppProxyConfigPtr& config) { DidQuery(key, failed, config); });
}

void AutoProxyManager::DidQuery(const Key& key, bool failed, const AppProxyConfigPtr& config) {
  constexpr int64_t kBlockMs = 30 * 60 * 1000;
  VLOG(2) << "Proxy update " << key.first << " type " << key.second;
  if (config && !config->proxies.empty() && !config->user.empty() && !config->password.empty()) {
    cache_[key] = config;
  } else {
    cache_.erase(key);
  }
  if (failed) {
    blocked_[key] = platform::TicksMs() + kBlockMs;
  } else {
    blocked_.erase(key);
  }
  const AppProxyConfigPtr found = Find(key);
  const std::vector<Callback> callbacks = std::move(waiting_[key]);
  waiting_.erase(key);
  running_.erase(Key(key));  // `key` belongs to its callback
  for (const Callback& callback : callbacks) callback(found);
}

AppProxyConfigPtr AutoProxyManager::Find(const Key& key) const {
  const auto found = cache_.find(key);
  return found != cache_.end() && found->second->expiry > platform::NowSeconds() ? found->second : nullptr;
}

namespace proxy {

bool IsGmailAccount(std::string_view account) {
  return platform::ToLowerAscii(account).ends_with("gmail.com");
}

CustomProxyPtr ToCustomProxy(const AppProxyConfigPtr& config) {
  if (!config || config->proxies.empty()) return nullptr;
  const AppProxyAddress& address = config->proxies.front();
  return std::make_shared<const CustomProxy>(CustomProxy{.type = CustomProxy::kHttp,
                                                         .server = address.host,
                                                         .port = static_cast<uint16_t>(address.port),
                                                         .username = config->user,
                                                         .password = config->password});
}

void FindRelay(const std::string& user, std::function<void(platform::http::ContextPtr relay)> callback) {
  if (!IsGmailAccount(user) || CustomProxyManager::GetInstance()->HasProxy()) return callback(nullptr);
  AutoProxyManager::GetInstance()->QueryProxyConfig(user, 1, [callback](const AppProxyConfigPtr& config) {
    const CustomProxyPtr relay = ToCustomProxy(config);
    if (!relay) return callback(nullptr);
    auto context = std::make_shared<platform::http::Context>();
    context->user_agent = shared::GetProductToken();
    ApplyCustomProxyToBuilder(context.get(), *relay);
    callback(context);
  });
}

}  // namespace proxy
