#include "protocol/services/signature_card.h"

#include "platform/base/log.h"
#include "platform/base/time.h"
#include "protocol/channel/command_request.h"
#include "protocol/services/signed_answer.h"
#include "protocol/signing/seed_token.h"
#include "shared/version.h"

namespace xqp {
namespace {

constexpr uint16_t kCommand = 10;

struct SignatureCardResult final : JsonResult {
  SignedAnswer answer;
  SignatureCard card;
};

std::string WriteParams(const SignatureCardParams& params) {
  shared::Json json =
      shared::Json::Object{{"appid", kCommand},
                           {"appverInner", shared::Json::Number(static_cast<int64_t>(shared::GetAppVersionNumber()))},
                           {"uid", params.uid},
                           {"name", params.name}};
  const std::pair<const char*, const std::string*> optional[] = {{"company", &params.company},
                                                                 {"position", &params.position},
                                                                 {"iconUrl", &params.icon_url},
                                                                 {"fId", &params.template_id}};
  for (const auto& [name, text] : optional) {
    if (!text->empty()) json.Set(name, *text);
  }
  if (!params.items.empty()) json.Set("items", shared::Json::Array(params.items.begin(), params.items.end()));
  return shared::JsonWrite(json);
}

class SignatureCardRequest final : public Request {
 public:
  SignatureCardRequest(std::string params, int64_t time)
      : Request(RequestParam(kEnterpriseService)), params_(std::move(params)), time_(time) {}

 private:
  uint16_t Command() const override { return kCommand; }
  void FillPUHeader(PU* unit) override {
    unit->AddHeader(ExtHeader::kFunction, "xqpqxc:msSignature");
    unit->AddHeader(ExtHeader::kTimeToken, std::to_string(time_));
    unit->AddHeader(ExtHeader::kRequestToken, protocol::MakeSeedToken1(time_));
    unit->AddHeader(ExtHeader::kOptions, params_);
  }

  const std::string params_;
  const int64_t time_;
};

class SignatureCardResponse final : public Response {
 public:
  std::shared_ptr<JsonResult> GetResult() override {
    auto result = std::static_pointer_cast<SignatureCardResult>(Response::GetResult());
    if (!result->success) return result;
    const shared::Json answer = shared::JsonRead(body());
    result->answer = ReadSignedAnswer(answer);
    const shared::Json* const data = answer.Find("data");
    if (!data) return result;
    data->Get("iconUrl", &result->card.icon_url);
    if (const shared::Json* const templates = data->Find("templates"); templates && !templates->items().empty()) {
      templates->items().front().Get("id", &result->card.template_id);
      templates->items().front().Get("content", &result->card.html);
    }
    return result;
  }

 private:
  std::shared_ptr<JsonResult> NewResult() const override { return std::make_shared<SignatureCardResult>(); }
};

void Ask(const std::string& params, int64_t time, int attempts,
         std::function<void(bool success, const SignatureCard& card)> callback) {
  const auto request = std::make_shared<SignatureCardRequest>(params, time);
  request->SetResponse(std::make_shared<SignatureCardResponse>());
  request->Start([=, callback = std::move(callback)](RequestStatus, const std::shared_ptr<JsonResult>& result) {
    const auto& made = static_cast<const SignatureCardResult&>(*result);
    const SignedAnswer& answer = made.answer;
    if (answer.code == kOtherClock && attempts > 1) return Ask(params, answer.time, attempts - 1, callback);
    const bool done = answer.code == 200 && !made.card.html.empty();
    if (!done) LOG(ERROR) << "Create signature failed, code " << answer.code;
    callback(done, done ? made.card : SignatureCard());
  });
}

}  // namespace

void CreateSignatureCard(const SignatureCardParams& params,
                         std::function<void(bool success, const SignatureCard& card)> callback) {
  constexpr int kAttempts = 3;
  Ask(WriteParams(params), platform::NowSeconds(), kAttempts, std::move(callback));
}

}  // namespace xqp
