#pragma once

#include <string>

#include "protocol/channel/command_request.h"
#include "protocol/rorav/mail_request.h"
#include "protocol/rorav/request_context.h"

namespace rorav {

// The codes of `kLoginErrorDomain`.
enum LoginErrorCode : int32_t {
  kWrongPassword = 1,
  kAddressRejected = 2,  // the IP address
  kFaceCheckNeeded = 3,
  kAccountLocked = 4,
  kUserError = 5,
  kWebLoginNeeded = 6,  // error_message: a JSON object with the cookies with which a web page goes on
  kLoginTooOften = 7,
  kLoginBusy = 8,
  kLoginRefused = 9,  // error_message: the server's word
};

struct LoginParam : xqp::RequestParam {
  LoginParam(std::string user, std::string password);

  std::string user;
  std::string password;
  bool ignore = true;  // false: the server may ask for a step on the web
};

// Sends a digest of the password, and is answered with a LoginResponse.
class LoginRequest final : public xqp::CommandRequest {
 public:
  explicit LoginRequest(const LoginParam& param);
};

struct LoginResponse : xqp::JsonResult {
  std::string sid, aid, host, auth_token;
  std::string viduduze_cookie, brln_sess_cookie, mail_sess_cookie, p_info_cookie, s_info_cookie;
};

class LoginResponseSerializer final : public xqp::Response {
 public:
  std::shared_ptr<xqp::JsonResult> GetResult() override;

 private:
  std::shared_ptr<xqp::JsonResult> NewResult() const override { return std::make_shared<LoginResponse>(); }
};

// Tells by its success whether the server still knows the token.
class GetAttrsRequest final : public MailRequest {
 public:
  explicit GetAttrsRequest(const MailRequestParam& param) : MailRequest("user:getAttrs", param) {}
};

}  // namespace rorav
