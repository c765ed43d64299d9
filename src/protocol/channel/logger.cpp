#include "protocol/channel/logger.h"

#include "platform/base/log.h"
#include "platform/system/system_info.h"
#include "protocol/channel/command_request.h"
#include "shared/json.h"

namespace xqp {
namespace {

constexpr int32_t kPlatform = 2;  // a computer

class Receipt final : public Response {
  bool MayBeEmpty() const override { return true; }
};

}  // namespace

void Logger::Init(const std::string& client_id) {
  client_id_ = client_id;
  system_version_ = platform::GetOsName();
}

void Logger::Write(int32_t kind, const std::string& category, const std::string& detail, const std::string& text,
                   Request::Callback callback) {
  if (client_id_.empty()) {
    LOG(ERROR) << "XQP logger must init";
    return;
  }
  RequestParam param(kLogService);
  param.user_key = category;
  const auto request = std::make_shared<CommandRequest>(param);
  request->SetBody(shared::JsonWrite(shared::Json::Object{{"platform", kPlatform},
                                                          {"systemVersion", system_version_},
                                                          {"kind", kind},
                                                          {"clientId", client_id_},
                                                          {"text", text},
                                                          {"detail", detail}}));
  request->SetResponse(std::make_shared<Receipt>());
  request->Start(std::move(callback));
}

}  // namespace xqp
