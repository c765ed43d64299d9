#pragma once

#include <string>
#include <string_view>

#include "shared/error.h"

namespace ui {

inline constexpr char kUnsupportedAccountText[] = "STRID_LOGIN_ERROR_UNSUPPORTED";  // neither IMAP nor POP3

// Why a login failed, as the user is told, and what helps.
struct LoginFailure {
  enum Help {
    kNone,
    kServers,      // a look at the server settings
    kWebMail,      // this service lets IMAP be switched on in its web pages
    kAppPassword,  // this service wants a password made for the client
    kProxy
  } help = kNone;
  std::string text_id;
  std::string service;  // the mail domain behind kWebMail and kAppPassword
  int server_type = 0;  // of qx::DetectInfo: the server that failed, when it is known
};

// `service`: the domain of the large mail service that was asked, or any other.
LoginFailure DescribeLoginFailure(const shared::ErrorPtr& error, std::string_view service);

// The page on which the service lets IMAP be switched on or a password be made; "": it has none.
std::string GetWebMailAddress(std::string_view service);

}  // namespace ui
