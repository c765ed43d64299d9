#include "ui/login_window/login_failure.h"

#include "engine/accounts/account_config_detect_flow.h"
#include "protocol/base/error_code.h"
#include "shared/mail_domains.h"

namespace ui {
namespace {

using mail::ErrorCode;

struct Meaning {
  const char* text_id;
  LoginFailure::Help help = LoginFailure::kNone;
};

Meaning GetMeaning(ErrorCode code) {
  switch (code) {
    case ErrorCode::Connection:
    case ErrorCode::MobileMeMoved:
    case ErrorCode::NoValidServerFound:
      return {"STRID_LOGIN_SERVER_CONFIG_VERIFY_FAILED1", LoginFailure::kServers};
    case ErrorCode::TLSNotAvailable:
      return {"STRID_LOGIN_ERROR_NOT_ENCRYPTED", LoginFailure::kServers};
    case ErrorCode::Certificate:
      return {"STRID_LOGIN_ERROR_CERTIFICATE", LoginFailure::kServers};
    case ErrorCode::Authentication:
    case ErrorCode::QXAuthConfined:
      return {"STRID_LOGIN_ERROR_AUTHFAIL"};
    case ErrorCode::GmailIMAPNotEnabled:
      return {"STRID_LOGIN_ERROR_IMAP_OFF", LoginFailure::kWebMail};
    case ErrorCode::GmailApplicationSpecificPasswordRequired:
      return {"STRID_LOGIN_ERROR_SECONDE_VERIFY", LoginFailure::kAppPassword};
    case ErrorCode::System:
      return {"STRID_LOGIN_ERROR_SERVER_SYSTEM"};
    case ErrorCode::SystemBusy:
    case ErrorCode::GmailTooManySimultaneousConnections:
    case ErrorCode::YahooUnavailable:
      return {"STRID_LOGIN_ERROR_SERVER_BUSY"};
    case ErrorCode::NeedsContactAdministrator:
      return {"STRID_LOGIN_ERROR_NEED_CONTACT_ADMINISTATOR"};
    case ErrorCode::HasForbidden:
      return {"STRID_LOGIN_ERROR_HAS_FORBIDDEN"};
    case ErrorCode::TooOften:
    case ErrorCode::GmailExceededBandwidthLimit:
      return {"STRID_LOGIN_ERROR_LOGIN_OFTEN"};
    case ErrorCode::PassChanged:
      return {"STRID_LOGIN_ERROR_PASS_CAHNGED"};
    default:
      return {"STRID_LOGIN_ERROR_DEFAULT"};
  }
}

int GetServerType(const std::string& error_domain) {
  if (error_domain.starts_with("SMTP")) return qx::DetectInfo::kSMTP;
  if (error_domain.starts_with("POP")) return qx::DetectInfo::kPOP3;
  return error_domain.starts_with("IMAP") || error_domain == "imap" ? qx::DetectInfo::kIMAP : 0;
}

bool WantsAppPassword(std::string_view service) {
  return shared::IsGmailDomain(service) || shared::IsQQMailDomain(service) || service == "icloud.com" ||
         service == "me.com" || service == "mac.com" || service.starts_with("yahoo.");
}

}  // namespace

LoginFailure DescribeLoginFailure(const shared::ErrorPtr& error, std::string_view service) {
  LoginFailure failure;
  failure.service = service;
  if (error && error->domain == qx::kExchangeErrorDomain) {
    failure.text_id = kUnsupportedAccountText;
    failure.help = LoginFailure::kServers;  // many of them speak IMAP, too
    return failure;
  }
  if (!error || error->category != shared::Error::kNet) {
    failure.text_id = "STRID_LOGIN_ERROR_DEFAULT";
    return failure;
  }
  const ErrorCode code = mail::CodeOf(error);
  const Meaning meaning = GetMeaning(code);
  failure.text_id = meaning.text_id;
  failure.help = meaning.help;
  failure.server_type = GetServerType(error->domain);
  if (code != ErrorCode::Authentication && code != ErrorCode::QXAuthConfined) return failure;
  // A refused password is often the right one for the web pages.
  if (WantsAppPassword(service)) {
    failure.text_id = "STRID_LOGIN_ERROR_APP_PASSWORD";
    failure.help = LoginFailure::kAppPassword;
  } else if (shared::IsOutlookDomain(service)) {
    failure.text_id = "STRID_LOGIN_ERROR_ONLY_WEB_LOGIN";
  } else if (!GetWebMailAddress(service).empty()) {
    failure.text_id = "STRID_LOGIN_ERROR_TPIS1";
    failure.help = LoginFailure::kWebMail;
  }
  return failure;
}

std::string GetWebMailAddress(std::string_view service) {
  if (shared::IsGmailDomain(service)) return "https://myaccount.google.com/apppasswords";
  if (shared::IsQQMailDomain(service)) return "https://mail.qq.com";
  if (shared::IsSinaMailDomain(service)) return "https://mail.sina.com.cn";
  if (shared::IsAliyunMailDomain(service)) return "https://mail.aliyun.com";
  if (shared::IsChinaMobileMailDomain(service)) return "https://mail.10086.cn";
  if (service == "icloud.com" || service == "me.com" || service == "mac.com") return "https://account.apple.com";
  return service.starts_with("yahoo.") ? "https://login.yahoo.com/account/security" : "";
}

}  // namespace ui
