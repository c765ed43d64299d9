#include "protocol/services/mail_promotion.h"

#include "platform/base/log.h"
#include "protocol/channel/command_request.h"
#include "shared/version.h"

namespace xqp {
namespace {

struct MailPromotionResult final : JsonResult {
  int32_t code = 0;
  shared::Json data;
};

class MailPromotionRequest final : public CommandRequest {
 public:
  explicit MailPromotionRequest(const std::string& json) : CommandRequest(RequestParam(kEnterpriseService)) {
    SetInOnePiece();
    SetBody(json);
  }

 private:
  void FillPUHeader(PU* unit) override {
    unit->AddHeader(ExtHeader::kFunction, "xqpqxc:mailPromotion");
    unit->AddHeader(ExtHeader::kClientId, shared::ClientId::GetInstance()->Get());
    unit->AddHeader(ExtHeader::kAppVersion, HeaderUint64(shared::GetAppVersionNumber()));
    unit->AddHeader(ExtHeader::kAppId, shared::GetPlatformCode());
  }
};

class MailPromotionResponse final : public Response {
 public:
  std::shared_ptr<JsonResult> GetResult() override {
    auto result = std::static_pointer_cast<MailPromotionResult>(Response::GetResult());
    if (!result->success) return result;
    const shared::Json answer = shared::JsonRead(body());
    answer.Get("code", &result->code);
    if (const shared::Json* const data = answer.Find("data"); data && data->IsObject()) result->data = *data;
    return result;
  }

 private:
  std::shared_ptr<JsonResult> NewResult() const override { return std::make_shared<MailPromotionResult>(); }
};

}  // namespace

void MailPromotionService::Send(const std::string& json, Callback callback) {
  const auto request = std::make_shared<MailPromotionRequest>(json);
  request->SetResponse(std::make_shared<MailPromotionResponse>());
  request->Start([callback = std::move(callback)](RequestStatus, const std::shared_ptr<JsonResult>& result) {
    const auto& answer = static_cast<const MailPromotionResult&>(*result);
    if (answer.data.IsNull()) LOG(ERROR) << "Mail promotion failure";
    callback(answer.data);
  });
}

}  // namespace xqp
