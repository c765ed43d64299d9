#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <string_view>

#include "protocol/http/url_request.h"
#include "shared/json.h"

namespace protocol {

// Proves by the user's phone that a login to the maker's own mail is his: a code that comes by SMS is typed, or one
// that is shown is sent from the phone. Each question takes the place of the one that runs, which is then never
// answered. UI thread; who drops the client hears nothing more.
class SmsVerifyClient {
 public:
  enum Result {
    kVerified,  // or whatever else was asked for
    kNoConnection,
    kWrongCode,
    kNoPhone,
    kTooOften,
    kTooManyCodes,
    kTooManyTrials,
    kTooManyTrialsNow,
    kWrongPhoneCode,
    kNoPhoneCode,
    kCodeNotFound,
    kUnknownError
  };
  using Callback = std::function<void(int result)>;
  using TextCallback = std::function<void(int result, const std::string& text)>;

  // The cookies are those with which the server has answered the login: a JSON object.
  SmsVerifyClient(const std::string& address, const std::string& cookies);
  bool vip() const { return vip_; }  // paid mail: its user sends any SMS, and no code

  void GetMobile(TextCallback callback);  // the number, of which the middle is hidden
  void SendCode(Callback callback);
  void VerifyCode(const std::string& code, Callback callback);
  // By an SMS from the phone. Not for paid mail: nothing is asked, and nothing answered.
  void GetUplinkCode(TextCallback callback);
  void VerifyUplinkCode(const std::string& code, Callback callback);

 private:
  struct Answer {
    int result = kUnknownError;  // unless the code says more
    bool has_code = false;
    int32_t code = 0;
    shared::Json root;
    std::string cookies;  // in lower case
  };
  enum Step { kFindMobile, kGetCode, kProve };

  void Ask(Step step, const std::string& path, std::function<void(Answer answer)> done);
  std::string GetCookieHeader() const;
  std::string MakeSmsNonce() const;

  const bool vip_;
  std::string session_, p_info_, s_info_;
  std::unique_ptr<http::URLRequest> request_;
};

std::string SmsVerifyResultText(int result);
bool IsVipMailAddress(std::string_view address);  // of the maker's paid mail

}  // namespace protocol
