#pragma once

// LoginController makes an account of an address and a password. Where the servers are says
// engine/accounts/mail_server_search.h: the table resources/data/server.cfg, then the service that takes the domain's
// mails (a line of the table may be named after its mail exchanger), then the usual names, and at last an Exchange
// server that tells of itself, unless the table has the domain. None of these leads to an open connection; only the
// page with the servers does, when the user chooses so there. DescribeLoginFailure is the one table of what a refusal
// means and what helps.

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "engine/accounts/account_config_detect_flow.h"
#include "engine/accounts/mail_server_search.h"
#include "engine/accounts/setup_account_flow.h"
#include "model/cache/accounts.h"
#include "platform/base/weak.h"
#include "protocol/services/oauth_provider.h"
#include "ui/login_window/login_failure.h"

namespace ui {

// Makes an account of an address and a password: finds servers that accept them, then sets the account up. Belongs to
// the login window, which shows what comes of it; who drops it hears nothing more. UI thread.
class LoginController {
 public:
  struct Request {
    std::string address, password;
    // As the user typed them; empty: they are looked for.
    std::vector<qx::DetectInfo> servers;
    int64_t relogin = 0;   // the account whose password is renewed
    int64_t restored = 0;  // the one that was removed and comes back, with the servers that it had
    int64_t replaced = 0;  // the one that was removed, whose mails go for this new one
    // Instead of a password: the code that this provider gave for the user's permission.
    std::optional<oauth::Provider> provider;
    std::string code;
    bool sms_verified = false;  // the maker's mail needs no other proof
  };
  struct Result {
    int64_t account = 0;  // 0: failed
    LoginFailure failure;
    std::optional<ServerConfig> servers;      // that were found and did not work
    std::optional<oauth::Provider> provider;  // for kWebLogin
  };
  using Callback = std::function<void(const Result& result)>;

  void Login(Request request, Callback callback);                                     // drops an earlier one
  void LoginAfterSms(bool verified, Callback callback);                               // the same once more
  void LoginAtHost(const std::string& host, bool may_have_login, Callback callback);  // after kOtherHost: goes on
  bool Cancel();  // without an answer. False: the account is being set up already

 private:
  // The steps, in the order in which they run.
  void Begin();
  void SetupWebmail();
  void AskForServers();
  void DidFindServers(const ServerConfig* servers);
  void DetectConfig(const std::vector<qx::DetectInfo>& candidates);
  void DidDetectConfig(const shared::ErrorPtr& error, std::unique_ptr<entity::AccountInfo> account);
  void SetupAccount(entity::AccountInfo account);
  void Restore(const entity::AccountConfig& login);

  // With a code instead of a password (login_controller_oauth.cpp).
  void FetchTokens();
  void DidFetchTokens(const std::string& email, const std::string& refresh_token);
  void OpenMailbox(const std::string& user);
  void DidOpenMailbox(const entity::AccountInfo& account, const shared::ErrorPtr& error);
  void FailOfOther();  // who logged in has another mailbox

  void DidSetupAccount(const shared::ErrorPtr& error, entity::AccountKey account);

  void Fail(const shared::ErrorPtr& error);
  void Autodiscover();
  void DidSearchInVain();
  void DidFindNothing();
  void CheckProxy(Result result);
  void Finish(const Result& result);

  Request request_;
  cache::AccountConfigPtr known_;  // of the account that is there, or was; null: it is a new one
  Callback callback_;
  std::optional<qx::MailServerSearch> search_;
  std::optional<ServerConfig> servers_;  // the last that were found
  shared::ErrorPtr error_;               // of these
  std::unique_ptr<qx::AccountConfigDetectFlow> detect_flow_;
  bool has_autodiscovered_ = false;
  bool setting_up_ = false;
  std::string signed_in_, refresh_token_;  // with a code: who, as the provider tells, and the user's permission
  platform::WeakBinder weak_;
};

}  // namespace ui
