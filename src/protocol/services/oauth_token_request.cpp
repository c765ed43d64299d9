#include "protocol/services/oauth_token_request.h"

#include "protocol/services/oauth_provider.h"
#include "shared/json.h"

namespace xqp {
namespace {

using shared::Json;

class OAuthTokenRequest final : public CommandRequest {
 public:
  OAuthTokenRequest(const OAuthTokenParam& param, const char* function, const char* member)
      : CommandRequest(param), function_(MakeName(param.provider, function)), options_(MakeOptions(param, member)) {}

 private:
  static std::string MakeName(int provider, const char* function) {
    if (provider == oauth::kGoogle) return std::string("gmail:") + function;
    return provider == oauth::kMicrosoft ? std::string("hotmail:") + function : "";
  }
  static std::string MakeOptions(const OAuthTokenParam& param, const char* member) {
    Json options = Json::Object{{member, param.text}};
    const std::string client = oauth::GetClientId(param.provider);
    if (!client.empty()) options.Set("client_id", client);
    return shared::JsonWrite(options);
  }

  uint16_t Command() const override { return 10; }
  void FillPUHeader(PU* unit) override {
    unit->AddHeader(ExtHeader::kFunction, function_);
    unit->AddHeader(ExtHeader::kOptions, options_);
  }

  const std::string function_, options_;
};

// "code" is a text. Fills what both answers have.
template <class Result>
class OAuthTokenResponse : public Response {
 public:
  OAuthTokenResponse(const char* domain, int unreadable) : domain_(domain), unreadable_(unreadable) {}

  std::shared_ptr<JsonResult> GetResult() override {
    const std::shared_ptr<JsonResult> common = Response::GetResult();
    if (!common->success) return common;
    const auto result = std::static_pointer_cast<Result>(common);
    const Json answer = shared::JsonRead(body());
    if (!answer.IsObject()) return Fail(result, unreadable_);
    answer.Get("error", &result->error);
    answer.Get("error_description", &result->error_description);
    std::string code;
    if (!answer.Get("code", &code)) return Fail(result, kTokenAnswerUnreadable);
    if (code != "200") return Fail(result, code.starts_with('5') ? kTokenServiceFails : kTokenRefused);
    answer.Get("access_token", &result->access_token);
    if constexpr (requires { result->email; }) {
      answer.Get("refresh_token", &result->refresh_token);
      answer.Get("email", &result->email);
    }
    return result;
  }

 private:
  std::shared_ptr<JsonResult> NewResult() const override { return std::make_shared<Result>(); }
  std::shared_ptr<JsonResult> Fail(const std::shared_ptr<Result>& result, int code) const {
    result->success = false;
    result->error_domain = domain_;
    result->error_code = code;
    return result;
  }

  const char* const domain_;
  const int unreadable_;
};

}  // namespace

OAuthTokenParam::OAuthTokenParam(std::string text, int provider)
    : RequestParam(kMerchantService), text(std::move(text)), provider(provider) {}

std::shared_ptr<Request> MakeFetchOAuthTokenRequest(const OAuthTokenParam& param) {
  const auto request = std::make_shared<OAuthTokenRequest>(param, "oauth1", "code");
  request->SetResponse(std::make_shared<OAuthTokenResponse<FetchOAuthTokenResult>>(kFetchOAuthTokenDomain, 3));
  return request;
}

std::shared_ptr<Request> MakeRefreshOAuthTokenRequest(const OAuthTokenParam& param) {
  const auto request = std::make_shared<OAuthTokenRequest>(param, "oauth2", "refresh_token");
  request->SetResponse(
      std::make_shared<OAuthTokenResponse<RefreshOAuthTokenResult>>(kRefreshOAuthTokenDomain, kTokenAnswerUnreadable));
  return request;
}

}  // namespace xqp
