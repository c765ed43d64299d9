/*
 * Translates the error of a login into a text id, the help to offer, the field to correct and, for
 * known mail services, the page to open. DescribeLoginFailure sorts by where the error arose,
 * since codes mean different things in each place: errors outside the network, Exchange, the
 * webmail login, and last the mail servers. For this last group a table of services then replaces
 * the plain text about a refused password. DescribeMissingMails uses the same translation for an
 * account whose mails do not arrive.
 */
#include "ui/login_window/login_failure.h"

#include <algorithm>

#include "model/cache/accounts.h"
#include "model/lookup/session_info.h"
#include "protocol/base/certificate_fault.h"
#include "protocol/base/error_code.h"
#include "protocol/base/error_meaning.h"
#include "protocol/rorav/login_request.h"
#include "shared/address_text.h"
#include "shared/mail_domains.h"
#include "shared/service_settings.h"

namespace ui {
namespace {

using mail::ErrorCode;
using qx::DetectInfo;

// A text id alone means no special help and a look at the password, which is why the plain
// refusals below name nothing else.
struct Meaning {
  const char* text_id;
  LoginFailure::Help help = LoginFailure::kNone;
  LoginFailure::Field field = LoginFailure::kPassword;
};

// The general text stays when the fault is none of the three that are told apart.
Meaning GetCertificateMeaning(const std::string& fault) {
  const char* text_id = "STRID_LOGIN_ERROR_CERTIFICATE";
  if (fault == mail::kCertificateExpired) text_id = "STRID_LOGIN_ERROR_CERTIFICATE_EXPIRED";
  if (fault == mail::kCertificateOfOther) text_id = "STRID_LOGIN_ERROR_CERTIFICATE_NAME";
  if (fault == mail::kCertificateUnknown) text_id = "STRID_LOGIN_ERROR_CERTIFICATE_UNKNOWN";
  return {text_id, LoginFailure::kServers, LoginFailure::kHost};
}

Meaning GetMeaning(const shared::Error& error, const DetectInfo& server) {
  // Old TLS is told by the description, whatever the code, so this goes before the switch.
  if (error.description == mail::kOldTls) {
    return {"STRID_LOGIN_ERROR_OLD_TLS", LoginFailure::kServers, LoginFailure::kHost};
  }
  switch (static_cast<ErrorCode>(error.code)) {
    case ErrorCode::Connection:
    case ErrorCode::MobileMeMoved:
    case ErrorCode::NoValidServerFound:
      return {"STRID_LOGIN_SERVER_CONFIG_VERIFY_FAILED1", LoginFailure::kServers, LoginFailure::kHost};
    case ErrorCode::TLSNotAvailable: {
      // With a known server set to no encryption, it is the server that demands it. Otherwise,
      // also when no server is known and type is 0, the text is the one for a connection that
      // could not be encrypted.
      const bool demanded = server.type && server.security == entity::ConnectionSecurity::Clear;
      return {demanded ? "STRID_LOGIN_ERROR_NEEDS_ENCRYPTION" : "STRID_LOGIN_ERROR_NOT_ENCRYPTED",
              LoginFailure::kServers, LoginFailure::kSecurity};
    }
    case ErrorCode::Certificate:
      return GetCertificateMeaning(error.description);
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

Meaning GetWebmailMeaning(const shared::Error& error) {
  // An error of the channel is no answer of the login, so its code must not reach the switch.
  if (mail::SourceOf(error) == mail::ErrorSource::kChannel) return {"STRID_LOGIN_ERROR_NET_LINK"};
  switch (error.code) {
    case rorav::kWrongPassword:
      return {"STRID_LOGIN_ERROR_AUTHFAIL"};
    case rorav::kAddressRejected:
      return {"STRID_LOGIN_ERROR_IP_REJECT1", LoginFailure::kNetwork};
    case rorav::kAccountLocked:
      return {"STRID_LOGIN_ERROR_LOCKED", LoginFailure::kUnlock};
    case rorav::kUserError:
      return {"STRID_LOGIN_ERROR_TIMEOUT"};
    case rorav::kLoginRefused:
      return {"STRID_LOGIN_ERROR_UNKOWN", LoginFailure::kFeedback};
    case rorav::kWebLoginNeeded:
      // user_info holds the cookies that DescribeWebmailFailure passes on for the SMS proof.
      // Without them that help is not offered.
      return {"STRID_LOGIN_ERROR_ONLY_WEB_LOGIN", error.user_info.empty() ? LoginFailure::kNone : LoginFailure::kSms};
    case rorav::kFaceCheckNeeded:
      return {"STRID_LOGIN_ERROR_ONLY_WEB_LOGIN"};
    case rorav::kLoginTooOften:
      return {"STRID_LOGIN_ERROR_LOGIN_OFTEN"};
    case rorav::kLoginBusy:
      return {"STRID_LOGIN_ERROR_SERVER_BUSY"};
    default:
      return {"STRID_LOGIN_ERROR_DEFAULT"};
  }
}

LoginFailure DescribeWebmailFailure(const shared::Error& error) {
  const Meaning meaning = GetWebmailMeaning(error);
  LoginFailure failure{.help = meaning.help, .text_id = meaning.text_id};
  if (failure.help == LoginFailure::kSms) failure.cookies = error.user_info;
  if (failure.help == LoginFailure::kUnlock) failure.page = shared::GetServiceText("pages.account_security");
  return failure;
}

// The prefix of the error's domain tells which server it came from; 0 leaves that open.
int GetServerType(const std::string& error_domain) {
  if (error_domain.starts_with("SMTP")) return DetectInfo::kSMTP;
  if (error_domain.starts_with("POP")) return DetectInfo::kPOP3;
  return error_domain.starts_with("IMAP") || error_domain == "imap" ? DetectInfo::kIMAP : 0;
}

// A refused password is often the right one for the web pages of these.
struct Service {
  std::string_view domain;  // of addresses, or of its servers
  const char* refused_text_id;
  LoginFailure::Help help;
  const char* page;
};
constexpr char kAppPasswordText[] = "STRID_LOGIN_ERROR_APP_PASSWORD", kImapOffText[] = "STRID_LOGIN_ERROR_TPIS1",
               kWebLoginText[] = "STRID_LOGIN_ERROR_ONLY_WEB_LOGIN";
// The first match wins and a name may match by its end, so a longer domain has to stand before a
// shorter one that it ends in: exmail.qq.com before qq.com, qiye.aliyun.com before aliyun.com.
constexpr Service kServices[] = {
    {"gmail.com", kAppPasswordText, LoginFailure::kAppPassword, "https://myaccount.google.com/apppasswords"},
    {"exmail.qq.com", kAppPasswordText, LoginFailure::kAppPassword, "https://exmail.qq.com"},
    {"qq.com", kAppPasswordText, LoginFailure::kAppPassword, "https://mail.qq.com"},
    {"icloud.com", kAppPasswordText, LoginFailure::kAppPassword, "https://account.apple.com"},
    {"me.com", kAppPasswordText, LoginFailure::kAppPassword, "https://account.apple.com"},
    {"mac.com", kAppPasswordText, LoginFailure::kAppPassword, "https://account.apple.com"},
    {"yahoo.com", kAppPasswordText, LoginFailure::kAppPassword, "https://login.yahoo.com/account/security"},
    {"outlook.com", kWebLoginText, LoginFailure::kNone, ""},
    {"hotmail.com", kWebLoginText, LoginFailure::kNone, ""},
    {"office365.com", kWebLoginText, LoginFailure::kNone, ""},
    {"sina.com", kImapOffText, LoginFailure::kWebMail, "https://mail.sina.com.cn"},
    {"sina.cn", kImapOffText, LoginFailure::kWebMail, "https://mail.sina.com.cn"},
    {"qiye.aliyun.com", kImapOffText, LoginFailure::kWebMail, "https://qiye.aliyun.com"},
    {"aliyun.com", kImapOffText, LoginFailure::kWebMail, "https://mail.aliyun.com"},
    {"139.com", kImapOffText, LoginFailure::kWebMail, "https://mail.10086.cn"},
};

// Takes the domain of an address or the name of a server, in lower case, as the table is compared
// exactly. Returns null when no entry fits.
const Service* FindService(std::string_view name) {
  // Other domains of QQ mail share the entry of qq.com. Names that end in qq.com stay as they are,
  // or exmail.qq.com could lose its own entry.
  if (shared::IsQQMailDomain(name) && !name.ends_with("qq.com")) name = "qq.com";
  // This way yahoo.co.jp finds the entry of yahoo.com, too.
  if (name.starts_with("yahoo.")) name = "yahoo.com";
  const auto* const found = std::ranges::find_if(kServices, [name](const Service& service) {
    const std::string_view domain = service.domain;
    // The dot keeps the match at a whole label: in imap.gmail.com index 14 - 9 - 1 = 4 is a dot,
    // in notgmail.com index 12 - 9 - 1 = 2 is a t. Equal names are taken first, as the index would
    // wrap below zero for them.
    return name == domain || (name.ends_with(domain) && name[name.size() - domain.size() - 1] == '.');
  });
  return found == std::end(kServices) ? nullptr : found;
}

LoginFailure DescribeExchangeFailure(const shared::Error& error) {
  LoginFailure failure{.help = LoginFailure::kServers,
                       .text_id = "STRID_LOGIN_SERVER_CONFIG_VERIFY_FAILED1",
                       .server_type = DetectInfo::kActiveSync,
                       .field = LoginFailure::kHost};
  // A refusal comes from a server that was reached, so the password is to be corrected, not the
  // host.
  if (error.code == qx::kExchangeLoginRefused) {
    failure.help = LoginFailure::kNone;
    failure.text_id = "STRID_LOGIN_ERROR_AUTHFAIL";
    failure.field = LoginFailure::kPassword;
  }
  // The description carries the other host's name here; LoginAtHost goes on once the user has
  // answered.
  if (error.code == qx::kExchangeOtherHost) {
    failure.help = LoginFailure::kOtherHost;
    failure.host = error.description;
  }
  if (error.description == mail::kBadCertificate) failure.text_id = GetCertificateMeaning("").text_id;
  if (error.code == qx::kExchangeTooOld) failure.text_id = "STRID_LOGIN_ERROR_EXCHANGE_TOO_OLD";
  return failure;
}

LoginFailure DescribeOtherFailure(const shared::ErrorPtr& error) {
  const bool is_stored = !error || error->category != shared::Error::kDatabase;
  return {.text_id = is_stored ? "STRID_LOGIN_ERROR_DEFAULT" : "STRID_LOGIN_ERROR_NOT_STORED"};
}

}  // namespace

LoginFailure DescribeLoginFailure(const shared::ErrorPtr& error, std::string_view domain, const DetectInfo& server) {
  if (!error || error->category != shared::Error::kNet) return DescribeOtherFailure(error);
  if (error->domain == qx::kExchangeErrorDomain) return DescribeExchangeFailure(*error);
  const mail::ErrorSource source = mail::SourceOf(*error);
  if (source == mail::ErrorSource::kWebmailLogin || source == mail::ErrorSource::kChannel) {
    return DescribeWebmailFailure(*error);
  }
  const Meaning meaning = GetMeaning(*error, server);
  LoginFailure failure{.help = meaning.help,
                       .text_id = meaning.text_id,
                       .server_type = GetServerType(error->domain),
                       .field = meaning.field};
  const Service* service = FindService(domain);
  // A company's own domain is not in the table, but its server may be: an address at example.com
  // on imap.exmail.qq.com gets the help for exmail.qq.com.
  if (!service) service = FindService(server.host);
  const ErrorCode code = mail::CodeOf(error);
  // Only a refused login takes the text of the service; a certificate or connection error keeps
  // its own and gains just the page. An SMTP refusal gets its special text only when no service is
  // known.
  if (code == ErrorCode::Authentication || code == ErrorCode::QXAuthConfined) {
    if (service) {
      failure.text_id = service->refused_text_id;
      failure.help = service->help;
    } else if (failure.server_type == DetectInfo::kSMTP) {
      failure.text_id = "STRID_LOGIN_ERROR_SENDING_REFUSED";
    }
  }
  if (service) failure.page = service->page;
  return failure;
}

// The error must not be null, since it is dereferenced. The account's data may be missing: then
// the domain stays empty, or no tried server is passed on.
std::string DescribeMissingMails(int64_t account, const shared::ErrorPtr& error) {
  if (mail::MeaningOf(error) == mail::Meaning::kNoConnection) return "STRID_MAIL_READ_ERROR_LINK_SERVER";
  const mail::ErrorSource source = mail::SourceOf(*error);
  const bool is_of_login = source == mail::ErrorSource::kMailSession || source == mail::ErrorSource::kWebmailLogin;
  const cache::AccountMetaPtr meta = cache::GetAccountMeta(account);
  const mail::SessionInfoPtr server = qx::CreateReceivingSessionInfo(account);
  std::string user, domain, text;
  if (meta) shared::SplitMailAddress(meta->email, &user, &domain);
  if (is_of_login && error->category == shared::Error::kNet) {
    // GetMeaning takes the security setting into account only if type is not 0, so one is given
    // here.
    const DetectInfo tried =
        server ? DetectInfo{.host = server->host(), .security = server->connection(), .type = 1} : DetectInfo();
    text = DescribeLoginFailure(error, domain, tried).text_id;
  }
  // A text that says nothing particular gives way to the general one about receiving.
  return text.empty() || text == "STRID_LOGIN_ERROR_DEFAULT" ? "STRID_MAIN_RECEIVING_FAILED" : text;
}

}  // namespace ui
