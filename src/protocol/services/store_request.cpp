#include "protocol/services/store_request.h"

#include "platform/base/log.h"
#include "platform/system/system_info.h"
#include "protocol/channel/command_request.h"
#include "shared/version.h"

namespace protocol {
namespace {

using shared::Json;

Json MakeQuestion(const std::string& key) {
  constexpr int kThisClient = 3, kDesktop = 2;
  const platform::OsVersion version = platform::GetOsVersion();
  return Json::Object{{"appId", kThisClient},
                      {"appVer", std::to_string(shared::GetAppVersionNumber())},
                      {"deviceId", shared::ClientId::GetInstance()->Get()},
                      {"key", key},
                      {"os", kDesktop},
                      {"osVer", std::to_string(version.major) + '.' + std::to_string(version.minor)},
                      {"user", ""}};
}

// One key is asked for in another way than several.
class StoreRequest final : public xqp::CommandRequest {
 public:
  explicit StoreRequest(const std::vector<std::string>& keys)
      : CommandRequest(xqp::RequestParam(xqp::kStoreService)), is_batch_(keys.size() > 1) {
    Json::Array questions;
    for (const std::string& key : keys) questions.push_back(MakeQuestion(key));
    SetInOnePiece();
    SetBody(shared::JsonWrite(is_batch_ ? Json::Object{{"data", questions}} : questions.front()));
  }

 private:
  void FillPUHeader(xqp::PU* unit) override {
    unit->AddHeader(xqp::ExtHeader::kFunction, is_batch_ ? "/client/batchGetValue.do" : "/client/getValue.do");
  }

  const bool is_batch_;
};

struct StoreResult final : xqp::JsonResult {
  int32_t code = 0;
  std::string error;
  StoreValues values;
};

class StoreResponse final : public xqp::Response {
 public:
  std::shared_ptr<xqp::JsonResult> GetResult() override {
    auto result = std::static_pointer_cast<StoreResult>(Response::GetResult());
    if (!result->success) return result;
    const Json root = shared::JsonRead(body());
    root.Get("code", &result->code);
    root.Get("error", &result->error);
    const Json* const data = root.Find("data");
    if (result->code != 200 || !data) return result;
    for (const Json& entry : data->IsArray() ? data->items() : Json::Array{*data}) {
      if (const Json* const value = entry.Find("value")) {
        result->values.insert_or_assign(entry.Get("key", std::string()), *value);
      }
    }
    return result;
  }

 private:
  std::shared_ptr<xqp::JsonResult> NewResult() const override { return std::make_shared<StoreResult>(); }
};

}  // namespace

void SendStoreConfigRequest(const std::vector<std::string>& keys, StoreCallback callback) {
  if (keys.empty()) return;
  const auto request = std::make_shared<StoreRequest>(keys);
  request->SetResponse(std::make_shared<StoreResponse>());
  request->Start([callback = std::move(callback)](xqp::RequestStatus, const std::shared_ptr<xqp::JsonResult>& result) {
    const auto& answer = static_cast<const StoreResult&>(*result);
    const bool success = answer.code == 200;
    if (!success) LOG(ERROR) << "StoreResponse Error Code " << answer.code << ", Error Info" << answer.error;
    callback(success, answer.values);
  });
}

}  // namespace protocol
