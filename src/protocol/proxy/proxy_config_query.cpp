#include "protocol/proxy/proxy_config_query.h"

#include <charconv>

#include "platform/base/log.h"
#include "platform/base/task_runner.h"
#include "platform/base/time.h"
#include "protocol/signing/seed_token.h"
#include "shared/url_text.h"

namespace {

using shared::Json;

constexpr int kSuccess = 250, kOtherTime = 406;

std::string_view NameOfKind(int kind) {
  return kind == 1 ? "&type=2" : kind == 3 ? "&type=1" : kind == 4 ? "&type=3" : "";
}

int32_t ReadKind(const Json& answer, int kind) {
  if (kind != 4) return kind == 1 || kind == 3 ? kind : 0;
  const int type = answer.Get("proxytype", 0);
  if (answer.Find("proxytype") && (type < 1 || type > 3)) LOG(WARNING) << "Invalid proxy type got: " << type;
  return type == 1 ? 3 : type == 2 ? 1 : type == 3 ? 4 : 0;
}

std::vector<AppProxyAddress> ReadAddresses(const Json* list) {
  std::vector<AppProxyAddress> addresses;
  if (!list || !list->IsArray()) return addresses;
  for (const Json& item : list->items()) {
    const std::string text = item.text();
    const size_t colon = text.find(':');
    if (colon == text.npos || colon == 0 || colon + 1 == text.size()) continue;
    AppProxyAddress& address = addresses.emplace_back(text.substr(0, colon));
    std::from_chars(text.data() + colon + 1, text.data() + text.size(), address.port);
  }
  return addresses;
}

AppProxyConfigPtr ReadConfig(const Json& answer, int kind) {
  constexpr double kPart = 0.8, kMostSeconds = 1e9;
  AppProxyConfig config;
  config.proxies = ReadAddresses(answer.Find("ips"));
  config.logins = ReadAddresses(answer.Find("logins"));
  answer.Get("user", &config.user);
  answer.Get("pwd", &config.password);
  const double seconds = answer.Get("ttl", 0.0);
  config.refresh_seconds = seconds > 0 && seconds < kMostSeconds ? static_cast<int32_t>(seconds * kPart) : 0;
  answer.Get("utc", &config.server_time);
  config.expiry = platform::NowSeconds() + config.refresh_seconds;
  config.kind = ReadKind(answer, kind);
  return std::make_shared<const AppProxyConfig>(std::move(config));
}

}  // namespace

void ProxyConfigQuery::Start(Callback callback) {
  callback_ = std::move(callback);
  if (!protocol::HasServiceEndpoint(protocol::Service::kProxyLocate)) return Finish(false, nullptr);
  network_.Start(weak_.Bind([this](std::unique_ptr<OverSeaConfig> network) { OnOverSea(network.get()); }));
}

void ProxyConfigQuery::OnOverSea(const OverSeaConfig* network) {
  if (network) {
    LOG(INFO) << "Proxy config query apptrack, s:" << static_cast<int>(network->from_network)
              << ", w:" << static_cast<int>(network->over_the_wall) << ", i:" << static_cast<int>(network->overseas_ip);
  }
  if (!network || network->over_the_wall) return StartNetQuery();
  Finish(!network->from_network, nullptr);
}

void ProxyConfigQuery::StartNetQuery() {
  LOG(INFO) << "Proxy config query start.";
  const std::string form = "version=1&prodid=1&appid=10" + std::string(NameOfKind(kind_)) +
                           "&uid=" + shared::PercentEncode(account_) + "&seed_base=" + std::to_string(seed_) +
                           "&token=" + protocol::MakeSeedToken0(seed_);
  request_.StartPost(protocol::Service::kProxyLocate, "/appproxy/locate", form,
                     std::bind_front(&ProxyConfigQuery::OnComplete, this));
}

void ProxyConfigQuery::OnComplete(const protocol::ServiceAnswer& answer) {
  if (!answer.came()) LOG(WARNING) << "Proxy config query rseponse code " << answer.code;
  const Json root = answer.came() ? answer.ReadRoot() : Json();
  const int status = root.IsObject() ? root.Get("status", 0) : 0;
  if (status == kSuccess) {
    LOG(INFO) << "Proxy config query success.";
    return Finish(false, ReadConfig(root, kind_));
  }
  if (status == kOtherTime && std::exchange(may_retry_, false)) {
    LOG(WARNING) << "Proxy config query status " << status << ", try again.";
    root.Get("utc", &seed_);
    return StartNetQuery();
  }
  LOG(ERROR) << "Proxy config query status " << status << ", failure, try again later.";
  Finish(true, nullptr);
}

void ProxyConfigQuery::Finish(bool failed, AppProxyConfigPtr config) {
  platform::TaskRunner::Current()->Post(weak_.Bind([this, failed, config] {
    const Callback callback = std::move(callback_);
    callback(failed, config);
  }));
}
