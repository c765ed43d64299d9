#include "protocol/config/gdpr_config_query.h"

#include "platform/base/log.h"

namespace {

std::optional<bool> ParseResponse(const shared::Json& root) {
  if (!root.IsObject()) {
    LOG(ERROR) << "GDPR config query parse root failed.";
    return std::nullopt;
  }
  if (const int32_t code = root.Get("code", 0); code != 200) {
    LOG(ERROR) << "GDPR config query parse failed, code=" << code << " error=" << root.Get("error", std::string());
    return std::nullopt;
  }
  const shared::Json* const value = root.FindPath("data.isEu");
  if (bool in_eu = false; value && value->Read(&in_eu)) return in_eu;
  LOG(ERROR) << "GDPR config query parse failed.";
  return std::nullopt;
}

}  // namespace

void GDPRConfigQuery::Start(Callback callback) {
  callback_ = std::move(callback);
  LOG(INFO) << "GDPR config query start.";
  request_.Start(protocol::Service::kAppConfig, "/quorvane/eu/check.do?product=quorvane",
                 std::bind_front(&GDPRConfigQuery::OnComplete, this));
}

void GDPRConfigQuery::OnComplete(const protocol::ServiceAnswer& answer) {
  LOG(INFO) << "GDPR config query finish.";
  const Callback callback = std::exchange(callback_, nullptr);
  if (!callback) return;
  if (answer.failed()) LOG(WARNING) << "GDPR config query response code=" << answer.code;
  callback(answer.came() ? ParseResponse(answer.ReadRoot()) : std::nullopt);
}
