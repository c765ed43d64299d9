#include "protocol/rorav/login_request.h"

#include <algorithm>

#include "platform/base/log.h"
#include "platform/crypto/crypto.h"
#include "protocol/rorav/mail_response.h"
#include "shared/json.h"

namespace rorav {
namespace {

using shared::Json;

std::string GetLoginBody(const LoginParam& param) {
  return shared::JsonWrite(Json::Object{
      {"funcid", "loginone"},
      {"df", "quorvane_pc"},
      {"username", param.user},
      {"password", platform::crypto::HashHex(platform::crypto::HashKind::kMd5, param.password)},
      {"app-version", "2.0"},
      {"passtype", "0"},
      {"product", "mail_client"},
      {"type", "1"},
      {"returnToken", "true"},
      {"returnUsr", "true"},
      {"ignore", param.ignore ? "true" : "false"},
  });
}

struct Cookie {
  std::string_view name;
  std::string LoginResponse::*value;
};

constexpr Cookie kCookies[] = {
    {"BRLN_SESS:", &LoginResponse::brln_sess_cookie}, {"Viduduze:", &LoginResponse::viduduze_cookie},
    {"MAIL_SESS:", &LoginResponse::mail_sess_cookie}, {"S_INFO:", &LoginResponse::s_info_cookie},
    {"P_INFO:", &LoginResponse::p_info_cookie},
};

void ReadCookie(const std::string& text, LoginResponse* result) {
  for (const auto& [name, value] : kCookies) {
    if (const size_t begin = text.find(name); begin != std::string::npos) {
      result->*value = text.substr(begin + name.size());
    }
  }
}

struct Cause {
  std::string_view name;
  LoginErrorCode code;
};

constexpr Cause kCauses[] = {
    {"LOGIN_AUTH_FAIL", kWrongPassword},
    {"LOGINONE_USR_AUTHFAIL", kWrongPassword},
    {"LOGIN_STATUS_USER_NOTFOUND", kWrongPassword},
    {"IP_REJECT_ERROR", kAddressRejected},
    {"LOGIN_REDIRECT_FACEAUTH", kFaceCheckNeeded},
    {"LOGIN_STATUS_LOCKED", kAccountLocked},
    {"LOGINONE_USR_ERROR", kUserError},
    {"LOGIN_RETURN", kWebLoginNeeded},
    {"LOGIN_OFTEN", kLoginTooOften},
    {"LOGINONE_USR_SYSTEM_BUSY", kLoginBusy},
};

std::string GetWebLoginCookies(const LoginResponse& result) {
  Json cookies = Json::MakeObject();
  for (const auto& [name, value] : kCookies) {
    const bool wanted = name == "BRLN_SESS:" || name == "P_INFO:" || name == "S_INFO:";
    if (wanted && !(result.*value).empty()) cookies.Set(name, result.*value);
  }
  return shared::JsonWrite(cookies);
}

void ReadRefusal(const Json& answer, LoginResponse* result) {
  const std::string name = answer.Get("cause", std::string());
  const auto* const found = std::ranges::find(kCauses, std::string_view(name), &Cause::name);
  result->success = false;
  result->error_domain = kLoginErrorDomain;
  result->error_code = found == std::end(kCauses) ? kLoginRefused : found->code;
  if (result->error_code == kLoginRefused) result->error_message = name;
  if (result->error_code == kWebLoginNeeded) result->error_message = GetWebLoginCookies(*result);
}

}  // namespace

LoginParam::LoginParam(std::string user, std::string password)
    : RequestParam(xqp::kLoginService), user(std::move(user)), password(std::move(password)) {
  user_key = this->user;
  // Each has a channel, and so a key, of its own: somebody in between could answer any password with the unit that
  // has answered a good one before.
  acquire_flags = xqp::kCreateChannel;
}

LoginRequest::LoginRequest(const LoginParam& param) : CommandRequest(param) {
  SetBody(GetLoginBody(param));
  LOG(INFO) << "Login request";
}

std::shared_ptr<xqp::JsonResult> LoginResponseSerializer::GetResult() {
  auto result = std::static_pointer_cast<LoginResponse>(Response::GetResult());
  if (!result->success) return result;
  const Json answer = shared::JsonRead(body());
  if (!answer.IsObject()) return MakeError(kLoginErrorDomain, kLoginRefused);

  answer.Get("sid", &result->sid);
  answer.Get("host", &result->host);
  answer.Get("authToken", &result->auth_token);
  for (const std::string& cookie : answer.Get("cookie", std::vector<std::string>())) ReadCookie(cookie, result.get());
  result->aid = result->p_info_cookie.substr(0, result->p_info_cookie.find('|'));

  if (answer.Get("result", false)) {
    LOG(INFO) << "xqpa logged in, aid: " << result->aid << ", xqpm: " << result->host;
  } else {
    ReadRefusal(answer, result.get());
  }
  return result;
}

}  // namespace rorav
