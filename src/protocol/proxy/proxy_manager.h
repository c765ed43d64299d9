#pragma once

#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "platform/base/exit_manager.h"
#include "platform/base/task_runner.h"
#include "platform/http/fetcher.h"
#include "protocol/proxy/custom_proxy_manager.h"
#include "protocol/proxy/proxy_config_query.h"

// Knows the relay that each account needs to reach its server, if any. It works on the thread that calls Init.
class AutoProxyManager {
 public:
  using Callback = std::function<void(AppProxyConfigPtr config)>;  // null: connect without one

  static AutoProxyManager* GetInstance() { return platform::Lazy<AutoProxyManager>::Get(); }

  void Init();
  void Shutdown();  // there, too: who still waits hears null
  // Any thread with a runner, which hears the answer, later and once. account: its user's name or address.
  void QueryProxyConfig(const std::string& account, int type, Callback callback);

 private:
  using Key = std::pair<std::string, int>;

  void Query(const Key& key, Callback callback);
  void DidQuery(const Key& key, bool failed, const AppProxyConfigPtr& config);
  AppProxyConfigPtr Find(const Key& key) const;  // null: none, or an old one

  std::mutex lock_;
  std::shared_ptr<platform::TaskRunner> home_;  // guarded by `lock_`; the rest belongs to that thread

  std::map<Key, AppProxyConfigPtr> cache_;
  std::map<Key, int64_t> blocked_;  // until then (steady, ms) nothing is asked
  std::map<Key, std::unique_ptr<ProxyConfigQuery>> running_;
  std::map<Key, std::vector<Callback>> waiting_;
};

namespace proxy {

bool IsGmailAccount(std::string_view account);
CustomProxyPtr ToCustomProxy(const AppProxyConfigPtr& config);  // its first address; null: there is none
// How HTTP requests of this user travel: null for as always. For most it answers at once.
void FindRelay(const std::string& user, std::function<void(platform::http::ContextPtr relay)> callback);

}  // namespace proxy
