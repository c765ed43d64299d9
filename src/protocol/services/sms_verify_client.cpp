#include "protocol/services/sms_verify_client.h"

#include <algorithm>
#include <charconv>
#include <optional>

#include "platform/base/ascii.h"
#include "platform/base/ids.h"
#include "platform/base/time.h"
#include "shared/service_settings.h"
#include "shared/url_text.h"

namespace protocol {
namespace {

using shared::Json;

constexpr int kIdleSeconds = 30;
constexpr int64_t kLargestAnswer = 1 << 16;

std::string GetAddress(const char* service) {
  std::string address = shared::GetServiceText(service);
  if (address.ends_with('/')) address.pop_back();
  return address.contains("://") ? address : "https://" + address;
}

std::optional<int32_t> ReadCode(const Json& root) {
  int32_t code = 0;
  if (root.Get("code", &code)) return code;
  const std::string text = root.Get("code", std::string());
  const char* const end = text.data() + text.size();
  const auto [rest, error] = std::from_chars(text.data(), end, code);
  return error == std::errc() && rest == end ? std::optional(code) : std::nullopt;
}

std::string CookieBeforeSemicolon(const std::string& cookies) {
  return cookies.substr(0, cookies.find(';'));
}

// "138****2046"
std::string HideMiddle(std::string number) {
  for (size_t i = 3; i < std::min<size_t>(number.size(), 7); ++i) number[i] = '*';
  return number;
}

}  // namespace

SmsVerifyClient::SmsVerifyClient(const std::string& address, const std::string& cookies)
    : vip_(IsVipMailAddress(address)) {
  const Json values = shared::JsonRead(cookies);
  values.Get("BRLN_SESS:", &session_);
  values.Get("P_INFO:", &p_info_);
  values.Get("S_INFO:", &s_info_);
}

void SmsVerifyClient::GetMobile(TextCallback callback) {
  const std::string path = vip_ ? "/vipsms/fetchProductInfo.m" : "/smslogin/cmdsvr?cmd=getmobile&rnd=" + MakeSmsNonce();
  Ask(kFindMobile, path, [vip = vip_, callback = std::move(callback)](const Answer& answer) {
    const std::string mobile = answer.root.Get("mobile", std::string());
    int result = answer.result;
    if (answer.has_code) {
      result = answer.code != (vip ? 200 : 0) ? kNoPhone : mobile.empty() ? kUnknownError : kVerified;
    }
    callback(result, HideMiddle(mobile));
  });
}

void SmsVerifyClient::SendCode(Callback callback) {
  const std::string path =
      (vip_ ? "/vipsms/optlogin/getRandomCode.m?time=" : "/smslogin/cmdsvr?cmd=sendcode&rnd=") + MakeSmsNonce();
  Ask(kGetCode, path, [vip = vip_, callback = std::move(callback)](const Answer& answer) {
    int result = answer.result;
    if (answer.has_code && vip) {
      if (answer.code == 200) result = kVerified;
      if (answer.code == 402) result = kTooManyTrialsNow;
      if (answer.code == 403) result = kTooOften;
    } else if (answer.has_code) {
      if (answer.code == 0) result = kVerified;
      if (answer.code == -2) result = kTooManyCodes;
      if (answer.code == -10) result = kTooOften;
    }
    callback(result);
  });
}

void SmsVerifyClient::VerifyCode(const std::string& code, Callback callback) {
  const std::string typed = shared::PercentEncode(code), nonce = MakeSmsNonce();
  const std::string path = vip_ ? "/vipsms/optlogin/smsverify.m?code=" + typed + "&time=" + nonce
                                : "/smslogin/cmdsvr?cmd=vcode&vcode=" + typed + "&rnd=" + nonce;
  Ask(kProve, path, [vip = vip_, callback = std::move(callback)](const Answer& answer) {
    int result = answer.has_code ? int{kWrongCode} : answer.result;
    if (answer.has_code && answer.code == (vip ? 403 : -6)) result = vip ? kTooManyTrialsNow : kTooManyTrials;
    // Free mail tells by a cookie that the login is proven, and its code means nothing then.
    const bool verified = vip ? answer.has_code && answer.code == 200 : answer.cookies.contains("smslogin_auth=");
    callback(verified ? int{kVerified} : result);
  });
}

void SmsVerifyClient::GetUplinkCode(TextCallback callback) {
  if (vip_) return;
  Ask(kProve, "/smslogin/cmdsvr?cmd=grenmocode&rnd=" + MakeSmsNonce(),
      [callback = std::move(callback)](const Answer& answer) {
        const int64_t number = answer.root.Get("number", int64_t{0});
        const bool has_number = answer.has_code && answer.code == 0 && number != 0;
        callback(has_number ? int{kVerified} : answer.result, has_number ? std::to_string(number) : "");
      });
}

void SmsVerifyClient::VerifyUplinkCode(const std::string& code, Callback callback) {
  if (vip_) return;
  Ask(kProve, "/smslogin/cmdsvr?cmd=vcode&mo=1&vcode=" + shared::PercentEncode(code) + "&rnd=" + MakeSmsNonce(),
      [callback = std::move(callback)](const Answer& answer) {
        constexpr Result kResults[] = {kVerified, kUnknownError, kWrongPhoneCode, kNoPhoneCode, kCodeNotFound};
        const bool known = answer.has_code && answer.code <= 0 && answer.code >= -4;
        callback(known ? int{kResults[-answer.code]} : answer.result);
      });
}

void SmsVerifyClient::Ask(Step step, const std::string& path, std::function<void(Answer answer)> done) {
  const std::string address = GetAddress(vip_ ? "web_services.sms_vip_mail" : "web_services.sms_free_mail");
  request_ = std::make_unique<http::URLRequest>(address + path, http::Method::kGet);
  request_->SetFetcherSetupCallback([this, step](http::Fetcher* fetcher) {
    const std::string header = GetCookieHeader();
    const bool session_only = vip_ && step != kProve;
    fetcher->AddHeader("Cookie: " + (session_only ? CookieBeforeSemicolon(header) : header));
    if (vip_ && step == kFindMobile) fetcher->SetReferrer(shared::GetServiceText("web_services.sms_referrer"));
    fetcher->SetStayEncrypted(true);
    fetcher->SetIdleLimit(kIdleSeconds);
    fetcher->SetBodyLimit(kLargestAnswer);
  });
  request_->SetCompletionCallback([done = std::move(done)](http::Fetcher* fetcher) {
    if (fetcher->status() == http::Fetcher::kCancelled) return;
    Answer answer;
    if (fetcher->status() == http::Fetcher::kSuccess) {
      answer.root = shared::JsonRead(fetcher->body());
      const std::optional<int32_t> code = ReadCode(answer.root);
      answer.has_code = code.has_value();
      answer.code = code.value_or(0);
      for (const std::string& cookie : fetcher->GetHeaders("Set-Cookie")) {
        answer.cookies += platform::ToLowerAscii(cookie) + ", ";
      }
    } else {
      answer.result = kNoConnection;
    }
    const auto callback = done;  // which may drop the client
    callback(std::move(answer));
  });
  request_->Start();
}

std::string SmsVerifyClient::GetCookieHeader() const {
  const std::string session = "BRLN_SESS=" + session_;
  return vip_ ? session + "; P_INFO=" + p_info_ + "; S_INFO=" + s_info_ : session;
}

std::string SmsVerifyClient::MakeSmsNonce() const {
  return std::to_string(vip_ ? static_cast<uint64_t>(platform::NowSeconds()) : platform::Random64());
}

std::string SmsVerifyResultText(int result) {
  constexpr const char* kTexts[] = {"验证成功",
                                    "服务器连接失败",
                                    "验证码不正确，请重新填写",
                                    "未知错误",
                                    "获取验证码过于频繁，请稍后点击「重新发送」",
                                    "验证码发送次数过多，请24小时后再试。",
                                    "验证码错误次数过多，请24小时后再试。",
                                    "验证码错误次数过多，请10分钟后再试。",
                                    "手机发送的验证码错误",
                                    "未收到手机发送的验证码",
                                    "找不到验证码"};
  return result >= 0 && result < static_cast<int>(std::size(kTexts)) ? kTexts[result] : "未知错误";
}

bool IsVipMailAddress(std::string_view address) {
  const size_t at = address.rfind('@');
  return at != address.npos && std::ranges::count(shared::GetServiceTexts("paid_mail_domains"), address.substr(at + 1));
}

}  // namespace protocol
