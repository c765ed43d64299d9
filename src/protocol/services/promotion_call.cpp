#include "protocol/services/promotion_call.h"

#include "platform/base/time.h"
#include "platform/crypto/crypto.h"
#include "protocol/channel/command_request.h"
#include "protocol/signing/seed_token.h"
#include "shared/json.h"
#include "shared/version.h"

namespace rorav {
namespace {

using shared::Json;

constexpr int32_t kUnreadable = 1;

// The parameters are sealed with a key that follows from the time beside them.
class PromotionFilterRequest final : public xqp::CommandRequest {
 public:
  PromotionFilterRequest(const char* method, Json params)
      : CommandRequest(xqp::RequestParam(xqp::kPromotionService)), method_(method) {
    constexpr size_t kKeySize = 16;
    const int64_t now = platform::NowSeconds();
    params.Set("appverInner", Json::Number(static_cast<int64_t>(shared::GetAppVersionNumber())));
    const std::string key = protocol::MakeSeedToken1(now).substr(0, kKeySize);
    const auto sealed =
        platform::crypto::Encrypt({.mode = platform::crypto::AesMode::kEcb, .key = key}, shared::JsonWrite(params));
    const bool is_number = method_ == "getRules";  // a text for the others
    SetInOnePiece();
    SetBody(shared::JsonWrite(Json::Object{{"timeToken", is_number ? Json::Number(now) : Json(now)},
                                           {"enParams", platform::crypto::Base64Encode(sealed.value_or(""))}}));
  }

 private:
  void FillPUHeader(xqp::PU* unit) override {
    unit->AddHeader(xqp::ExtHeader::kFunction, "xqpUnsubscribe:promotionFilter");
    unit->AddHeader(xqp::ExtHeader::kMethod, method_);
  }

  const std::string method_;
};

// `read` gets the member "res" of a good answer. False: it is not what it should be.
template <class Result>
class PromotionResponse final : public xqp::Response {
 public:
  using Reader = std::function<bool(const Json& answer, Result* result)>;
  explicit PromotionResponse(Reader read) : read_(std::move(read)) {}

  std::shared_ptr<xqp::JsonResult> GetResult() override {
    auto result = std::static_pointer_cast<Result>(Response::GetResult());
    if (!result->success) return result;
    const Json root = shared::JsonRead(body());
    if (!root.IsObject()) return MakeError(xqp::kResponseParseErrorDomain, kUnreadable);
    const int32_t code = root.Get("code", 0);
    const Json* const answer = root.Find("res");
    if (code == 200 && read_(answer ? *answer : Json(), result.get())) return result;
    return MakeError(xqp::kResponseParseErrorDomain, code);
  }

 private:
  std::shared_ptr<xqp::JsonResult> NewResult() const override { return std::make_shared<Result>(); }

  const Reader read_;
};

template <class Result>
void Ask(const char* method, Json params, typename PromotionResponse<Result>::Reader read,
         PromotionCall::Callback<Result> callback) {
  const auto request = std::make_shared<PromotionFilterRequest>(method, std::move(params));
  request->SetResponse(std::make_shared<PromotionResponse<Result>>(std::move(read)));
  request->Start([callback = std::move(callback)](xqp::RequestStatus, const std::shared_ptr<xqp::JsonResult>& result) {
    callback(std::static_pointer_cast<Result>(result));
  });
}

std::set<std::string> ReadTexts(const Json* list) {
  std::vector<std::string> texts;
  if (list) list->Read(&texts);
  return {texts.begin(), texts.end()};
}

Json MakeUser(const PromotionUser& user) {
  Json json = Json::Object{{"uid", user.uid}, {"mainUid", user.main_uid}};
  if (!user.session.empty()) json.Set("mailsess", user.session);
  return json;
}

Json MakeSenders(const PromotionUser& user, const PromotionSenders& senders) {
  Json json = MakeUser(user);
  json.Set("senders", Json::Array(senders.begin(), senders.end()));
  return json;
}

}  // namespace

void PromotionCall::GetRules(const std::string& version, Callback<GetRulesResult> callback) {
  const auto read = [](const Json& answer, GetRulesResult* result) {
    answer.Get("ver", &result->version);
    answer.Get("rules", &result->rules);
    return answer.IsObject();
  };
  Ask<GetRulesResult>("getRules", Json::Object{{"ver", version}}, read, std::move(callback));
}

void PromotionCall::GetSysFilterDatas(const std::string& version, Callback<SysFilterDatasResult> callback) {
  const auto read = [](const Json& answer, SysFilterDatasResult* result) {
    if (const Json* const system = answer.Find("sys")) system->Get("ver", &result->version);
    result->common_domains = ReadTexts(answer.FindPath("sys.sysFilterDatas.commdomains"));
    result->subjects = ReadTexts(answer.FindPath("sys.sysFilterDatas.subject"));
    result->domains = ReadTexts(answer.FindPath("sys.sysFilterDatas.1.domains"));
    result->senders = ReadTexts(answer.FindPath("sys.sysFilterDatas.1.senders"));
    return true;
  };
  Ask<SysFilterDatasResult>("getFilterDatas", Json::Object{{"sysVer", version}}, read, std::move(callback));
}

void PromotionCall::GetUserFilterDatas(const std::string& system_version, const std::string& version,
                                       const PromotionUser& user, Callback<UserFilterDatasResult> callback) {
  const auto read = [](const Json& answer, UserFilterDatasResult* result) {
    const Json* const users = answer.Find("users");
    if (!users || !users->IsArray()) return false;
    if (users->items().size() != 1) return true;
    const Json& user = users->items().front();
    user.Get("authRes", &result->authorised);
    user.Get("ver", &result->version);
    result->white = ReadTexts(user.FindPath("userFilterDatas.1"));
    result->black = ReadTexts(user.FindPath("userFilterDatas.2"));
    return true;
  };
  Json asked = MakeUser(user);
  asked.Set("userVer", version);
  Ask<UserFilterDatasResult>("getFilterDatas",
                             Json::Object{{"sysVer", system_version}, {"users", Json::Array{std::move(asked)}}}, read,
                             std::move(callback));
}

void PromotionCall::UpdateUserFilterDatas(const PromotionUser& user, const PromotionSenders& white,
                                          const PromotionSenders& black,
                                          Callback<UpdateUserFilterDatasResult> callback) {
  const auto read = [](const Json& answer, UpdateUserFilterDatasResult* result) {
    if (answer.members().size() == 1) answer.members().begin()->second.Get("authRes", &result->authorised);
    return answer.IsObject();
  };
  Ask<UpdateUserFilterDatasResult>(
      "updateUserFilterDatas",
      Json::Object{{"removePromotion", MakeSenders(user, white)}, {"setPromotion", MakeSenders(user, black)}}, read,
      std::move(callback));
}

}  // namespace rorav
