#include "protocol/config/qq_login_config_query.h"

#include "platform/base/log.h"
#include "shared/version.h"

namespace {

using shared::Json;

Json ToStoredForm(const Json& answer) {
  const Json* const weights = answer.FindPath("data.qqlogin");
  if (!weights || !weights->IsObject()) return {};
  QQLoginConfig config;
  weights->Get("A", &config.qqLoginA);
  weights->Get("B", &config.qqLoginB);
  weights->Get("C", &config.qqLoginC);
  return config.ToJson();
}

void Deliver(const QQLoginConfigQuery::Callback& callback, const std::optional<Json>& value, bool from_network) {
  if (!callback) return;
  if (!value) return callback(nullptr);
  auto config = std::make_unique<QQLoginConfig>();
  config->FromJson(*value);
  config->from_network = from_network;
  callback(std::move(config));
}

}  // namespace

Json QQLoginConfig::ToJson() const {
  return Json::Object{{"qqLoginA", qqLoginA}, {"qqLoginB", qqLoginB}, {"qqLoginC", qqLoginC}};
}

bool QQLoginConfig::FromJson(const Json& value) {
  value.Get("qqLoginA", &qqLoginA);
  value.Get("qqLoginB", &qqLoginB);
  value.Get("qqLoginC", &qqLoginC);
  return value.IsObject();
}

QQLoginConfigQuery::QQLoginConfigQuery(int64_t timeout_ms)
    : query_({protocol::Service::kClientApi, "QQLogin config", "QQLogin", "error", ToStoredForm}, timeout_ms) {}

void QQLoginConfigQuery::Start(Callback callback) {
  LOG(INFO) << "QQLogin config query start.";
  query_.Start("/apptrack/qqcheck/getConf.do?appid=" + shared::GetPlatformCode() +
                   "&appverInner=" + std::to_string(shared::GetAppVersionNumber()),
               std::bind_front(Deliver, std::move(callback)));
}
