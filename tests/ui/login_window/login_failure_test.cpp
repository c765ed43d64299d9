/*
 * Checks how a network or database error, the domain of the address and the server that was tried
 * become the words, the help page and the field shown after a failed login. A table pairs these
 * inputs with the expected result, and one loop builds each error and compares all parts of the
 * answer.
 */
#include "ui/login_window/login_failure.h"

#include <gtest/gtest.h>

#include "protocol/base/error_code.h"

namespace ui {
namespace {

using entity::ConnectionSecurity;
using mail::ErrorCode;
using qx::DetectInfo;

TEST(LoginFailureTest, HasTheWordsOfTheServiceAndLeadsToTheFieldThatMendsIt) {
  const DetectInfo any{.host = "imap.firma.test", .security = ConnectionSecurity::TLS, .type = DetectInfo::kIMAP};
  // Copies the usual IMAP server and changes its host alone, so such a row differs from the plain
  // case in nothing else.
  const auto at = [&](const char* host) {
    DetectInfo server = any;
    server.host = host;
    return server;
  };
  DetectInfo open = any, sending = any;
  open.security = ConnectionSecurity::Clear;
  sending.type = DetectInfo::kSMTP;
  // text_id is kept without its common beginning: "AUTHFAIL" stands for
  // STRID_LOGIN_ERROR_AUTHFAIL. The rows for vip.qq.com and notqq.com belong together: a subdomain
  // counts as the service, a name that merely ends in the same letters does not.
  const struct {
    const char* domain;
    DetectInfo server;
    ErrorCode code;
    std::string text_id, page;
    LoginFailure::Field field;
  } cases[] = {
      {"firma.test", any, ErrorCode::Authentication, "AUTHFAIL", "", LoginFailure::kPassword},
      {"firma.test", sending, ErrorCode::Authentication, "SENDING_REFUSED", "", LoginFailure::kPassword},
      {"firma.test", any, ErrorCode::TLSNotAvailable, "NOT_ENCRYPTED", "", LoginFailure::kSecurity},
      {"firma.test", open, ErrorCode::TLSNotAvailable, "NEEDS_ENCRYPTION", "", LoginFailure::kSecurity},
      // Companies whose mails are with a large service.
      {"firma.test", at("outlook.office365.com"), ErrorCode::Authentication, "ONLY_WEB_LOGIN", "",
       LoginFailure::kPassword},
      {"firma.test", at("imap.exmail.qq.com"), ErrorCode::Authentication, "APP_PASSWORD", "https://exmail.qq.com",
       LoginFailure::kPassword},
      {"firma.test", at("imap.gmail.com"), ErrorCode::GmailApplicationSpecificPasswordRequired, "SECONDE_VERIFY",
       "https://myaccount.google.com/apppasswords", LoginFailure::kPassword},
      {"hotmail.de", at("outlook.office365.com"), ErrorCode::QXAuthConfined, "ONLY_WEB_LOGIN", "",
       LoginFailure::kPassword},
      {"vip.qq.com", any, ErrorCode::Authentication, "APP_PASSWORD", "https://mail.qq.com", LoginFailure::kPassword},
      {"notqq.com", any, ErrorCode::Authentication, "AUTHFAIL", "", LoginFailure::kPassword},
  };
  for (const auto& expected : cases) {
    // The error's domain has to agree with the type of the server, as a real failure of that
    // protocol would.
    const std::string domain = expected.server.type == DetectInfo::kSMTP ? "SMTP Error Domain" : "IMAP Error Domain";
    const LoginFailure failure = DescribeLoginFailure(
        shared::MakeNetError(static_cast<uint32_t>(expected.code), domain, ""), expected.domain, expected.server);
    EXPECT_EQ(failure.text_id, "STRID_LOGIN_ERROR_" + expected.text_id) << expected.domain << " " << expected.text_id;
    EXPECT_EQ(failure.page, expected.page) << expected.domain;
    EXPECT_EQ(failure.field, expected.field) << expected.text_id;
    EXPECT_EQ(failure.server_type, expected.server.type);
  }
  // An account that could not be stored has nothing to do with a server, so none is passed.
  EXPECT_EQ(DescribeLoginFailure(shared::MakeDatabaseError(13, "", "full"), "firma.test").text_id,
            "STRID_LOGIN_ERROR_NOT_STORED");
}

}  // namespace
}  // namespace ui
