#include "protocol/proxy/custom_proxy_manager.h"

#include <algorithm>
#include <charconv>

#include "platform/base/command_line.h"
#include "platform/base/log.h"
#include "platform/http/fetcher.h"
#include "shared/json.h"
#include "shared/text.h"
#include "shared/thread_manager.h"
#include "storage/app/app_config_provider.h"

namespace proxy {
namespace {

using shared::Json;

struct Kind {
  int type;
  std::string_view key, scheme;  // in app.db; on the command line
  uint16_t usual_port;
};
constexpr Kind kKinds[] = {{CustomProxy::kHttp, "HTTP", "http", 808},
                           {CustomProxy::kSocks4, "SOCKS4", "socks4", 1080},
                           {CustomProxy::kSocks5, "SOCKS5", "socks5", 1080}};

const Kind* FindKind(int type) {
  const auto found = std::ranges::find(kKinds, type, &Kind::type);
  return found == std::end(kKinds) ? nullptr : found;
}

Json ToJson(const CustomProxy& proxy) {
  Json value = Json::Object{{"type", proxy.type}, {"server", proxy.server}, {"port", proxy.port}};
  if (!proxy.username.empty()) value.Set("username", proxy.username);
  if (!proxy.password.empty()) value.Set("password", proxy.password);
  return value;
}

CustomProxyPtr FromJson(int type, const Json& value) {
  CustomProxy proxy{.type = type, .port = static_cast<uint16_t>(value.Get("port", 0))};
  value.Get("server", &proxy.server);
  value.Get("username", &proxy.username);
  value.Get("password", &proxy.password);
  return std::make_shared<const CustomProxy>(std::move(proxy));
}

Json ReadConfigs(const storage::AppConfigProvider& provider) {
  const std::string text = provider.GetCustomProxyConfig();
  return text.empty() ? Json() : shared::JsonRead(text);
}

void StoreChoice(int kind) {
  storage::AppConfigProvider* const provider = storage::GetAppConfigProvider();
  if (!provider || !provider->SetCustomProxyChoice(kind)) LOG(ERROR) << "The choice of the proxy was not stored.";
}

// The configuration first: a choice that is stored without it would mean a direct connection.
void StoreConfig(const CustomProxy& proxy, bool make_current) {
  if (const Kind* const kind = FindKind(proxy.type)) {
    storage::AppConfigProvider* const provider = storage::GetAppConfigProvider();
    Json configs = provider ? ReadConfigs(*provider) : Json();
    configs.Set(kind->key, ToJson(proxy));
    if (!provider || !provider->SetCustomProxyConfig(shared::JsonWrite(configs))) {
      LOG(ERROR) << "The proxy was not stored.";
      return;
    }
  }
  if (make_current) StoreChoice(proxy.type);
}

}  // namespace

CustomProxyManager::CustomProxyManager()
    : command_line_proxy_(ParseCommandLineProxy(platform::CommandLine::ForProcess().Value(kProxyServerSwitch))) {
  if (const CustomProxyPtr& proxy = command_line_proxy_) {
    LOG(INFO) << "Command line proxy is set: " << FindKind(proxy->type)->scheme << ":" << proxy->server << ":"
              << proxy->port;
  }
}

void CustomProxyManager::AddObserver(CustomProxyChangeObserver* observer) {
  std::lock_guard guard(change_lock_);
  observers_.Add(observer);
}

void CustomProxyManager::RemoveObserver(CustomProxyChangeObserver* observer) {
  std::lock_guard guard(change_lock_);
  observers_.Remove(observer);
}

CustomProxyPtr CustomProxyManager::GetProxyConfig() const {
  std::lock_guard guard(lock_);
  if (command_line_proxy_ && command_line_proxy_enabled_) return command_line_proxy_;
  const auto found = kinds_.find(choice_);
  return found == kinds_.end() ? nullptr : found->second;
}

CustomProxyPtr CustomProxyManager::GetProxyConfigOfKind(int kind) const {
  std::lock_guard guard(lock_);
  const auto found = kinds_.find(kind);
  return found == kinds_.end() ? nullptr : found->second;
}

void CustomProxyManager::ApplyProxy(int kind) {
  Change([&] {
    if (std::exchange(choice_, kind) != kind) shared::PostTaskToDb([kind] { StoreChoice(kind); });
  });
}

void CustomProxyManager::SetProxyConfig(CustomProxyPtr proxy, bool make_current) {
  if (!proxy || (proxy->type != CustomProxy::kNone && !FindKind(proxy->type))) return;
  Change([&] {
    if (proxy->type != CustomProxy::kNone) kinds_[proxy->type] = proxy;
    if (make_current) choice_ = proxy->type;
    shared::PostTaskToDb([proxy, make_current] { StoreConfig(*proxy, make_current); });
  });
}

bool CustomProxyManager::InitializeFromDB() {
  const storage::AppConfigProvider* const provider = storage::GetAppConfigProvider();
  if (!provider) {
    LOG(ERROR) << "Initialize custom proxies on db fail due to no appconfig provider.";
    return false;
  }
  const Json configs = ReadConfigs(*provider);
  if (!configs.IsObject()) {
    LOG(INFO) << "No proxy config in DB";
    return true;
  }
  const int choice = provider->GetCustomProxyChoice();
  Change([&] {
    for (const Kind& kind : kKinds) {
      const Json* const value = configs.Find(kind.key);
      if (value && value->IsObject()) kinds_[kind.type] = FromJson(kind.type, *value);
    }
    choice_ = choice;
  });
  LOG(INFO) << "Custom proxy initialized with choice : " << choice;
  return true;
}

void CustomProxyManager::SetCommandLineProxyEnabled(bool enabled) {
  Change([&] { command_line_proxy_enabled_ = enabled; });
}

void CustomProxyManager::Change(const std::function<void()>& change) {
  std::lock_guard in_order(change_lock_);
  const CustomProxyPtr before = GetProxyConfig();
  {
    std::lock_guard guard(lock_);
    change();
  }
  if (GetProxyConfig() == before) return;
  observers_.Notify([this](CustomProxyChangeObserver& observer) { observer.OnCustomProxyChanged(GetProxyConfig()); });
}

CustomProxyPtr ParseCommandLineProxy(std::string_view value) {
  std::vector<std::string_view> parts = shared::SplitAndTrim(value, ':');
  std::erase(parts, "");
  if (parts.size() < 2) return nullptr;
  const auto kind = std::ranges::find(kKinds, parts[0], &Kind::scheme);
  if (kind == std::end(kKinds)) {
    LOG(WARNING) << "Unsupported proxy type in command line: " << parts[0];
    return nullptr;
  }
  CustomProxy proxy{.type = kind->type, .server = std::string(parts[1]), .port = kind->usual_port};
  if (parts.size() >= 4) {
    proxy.username = parts[2];
    proxy.password = parts[3];
  }
  if (parts.size() == 3 || parts.size() >= 5) {
    const std::string_view text = parts[parts.size() == 3 ? 2 : 4];
    int port = 0;
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), port);
    if (error != std::errc() || end != text.data() + text.size()) {
      LOG(WARNING) << "The port of the proxy in the command line is no number.";
      return nullptr;
    }
    proxy.port = static_cast<uint16_t>(port);
  }
  return std::make_shared<const CustomProxy>(std::move(proxy));
}

platform::CommandLine WithCommandLineProxy(platform::CommandLine line) {
  const std::string value = platform::CommandLine::ForProcess().Value(kProxyServerSwitch);
  if (!value.empty() && !line.Has(kProxyServerSwitch)) line.Append(kProxyServerSwitch, value);
  return line;
}

void ApplyCustomProxyToBuilder(platform::http::Context* context, const CustomProxy& proxy) {
  context->proxy = {.kind = static_cast<platform::http::Proxy::Kind>(proxy.type),
                    .host = proxy.server,
                    .user = proxy.username,
                    .password = proxy.password,
                    .port = proxy.port};
}

CustomProxyPtr ToXqpProxyRecord(CustomProxyPtr proxy) {
  return proxy && proxy->type != CustomProxy::kNone ? proxy : nullptr;
}

}  // namespace proxy
