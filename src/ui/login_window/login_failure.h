#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "engine/accounts/account_config_detect_flow.h"
#include "shared/error.h"

namespace ui {

// Why a login failed, as the user is told, and what helps.
struct LoginFailure {
  enum Help {
    kNone,
    kServers,      // a look at the server settings
    kAddress,      // another address: there is no such domain
    kWebMail,      // this service lets IMAP be switched on in its web pages
    kAppPassword,  // this service wants a password made for the client
    kProxy,
    kSms,        // the login is to be proven by an SMS
    kWebLogin,   // the provider asks for the password on its own page
    kNetwork,    // another network: the service refuses the address of this one
    kOtherHost,  // the user agrees that `host` gets the login
    kUnlock,     // the service locked the account, and unlocks it on a page
    kFeedback    // nobody here knows: those who make this program are told
  } help = kNone;
  std::string text_id;
  std::string text;  // instead, when it names somebody
  std::string page;  // of the service behind kWebMail, kAppPassword and kUnlock; "": it has none
  std::string host;
  std::string cookies;  // with which kSms goes on
  int server_type = 0;  // of qx::DetectInfo: the server that failed, when it is known
  // The field of that server that mends it.
  enum Field { kPassword, kHost, kSecurity } field = kPassword;
};

// `domain` of the address, and the server that failed, when it is known: large services have words of their own, also
// for the companies whose mails they keep.
LoginFailure DescribeLoginFailure(const shared::ErrorPtr& error, std::string_view domain,
                                  const qx::DetectInfo& server = {});

// Why the mails of an account stay away: an id of a text, in the words of the login.
std::string DescribeMissingMails(int64_t account, const shared::ErrorPtr& error);

}  // namespace ui
