#include "protocol/services/merchant_service.h"

#include <cstdlib>

#include "platform/base/log.h"
#include "protocol/channel/command_request.h"
#include "shared/json.h"

namespace xqp {
namespace {

struct MerchServiceInfoResult final : JsonResult {
  int32_t code = 0;
  MerchInfo info;
};

class MerchServiceRequest final : public CommandRequest {
 public:
  explicit MerchServiceRequest(std::string id) : CommandRequest(RequestParam(kMerchantService)), id_(std::move(id)) {}

 private:
  void FillPUHeader(PU* unit) override {
    unit->AddHeader(ExtHeader::kFunction, "MS:getInfo");
    unit->AddHeader(ExtHeader::kOptions, shared::JsonWrite(shared::Json::Object{{"id", id_}, {"version", ""}}));
  }

  const std::string id_;
};

class MerchServiceResponse final : public Response {
 public:
  std::shared_ptr<JsonResult> GetResult() override {
    auto result = std::static_pointer_cast<MerchServiceInfoResult>(Response::GetResult());
    if (!result->success) return result;
    const shared::Json answer = shared::JsonRead(body());
    result->code = std::atoi(answer.Get("code", std::string()).c_str());  // a text here
    MerchInfo& info = result->info;
    answer.Get("logo", &info.logo);
    answer.Get("name", &info.name);
    answer.Get("version", &info.version);
    answer.Get("contactemail", &info.contact_email);
    answer.Get("servicemobile", &info.service_mobile);
    answer.Get("homepage", &info.home_page);
    answer.Get("description", &info.description);
    return result;
  }

 private:
  std::shared_ptr<JsonResult> NewResult() const override { return std::make_shared<MerchServiceInfoResult>(); }
};

}  // namespace

void GetMerchServiceInfo(const std::string& id, MerchInfoCallback callback) {
  const auto request = std::make_shared<MerchServiceRequest>(id);
  request->SetResponse(std::make_shared<MerchServiceResponse>());
  request->Start([callback = std::move(callback)](RequestStatus, const std::shared_ptr<JsonResult>& result) {
    const auto& answer = static_cast<const MerchServiceInfoResult&>(*result);
    const bool success = answer.code == 200;
    if (!success) LOG(ERROR) << "MerchServiceInfoResponse Error Code " << answer.code;
    callback(success, answer.info);
  });
}

}  // namespace xqp
