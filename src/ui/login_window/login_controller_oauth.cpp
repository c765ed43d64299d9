/*
 * Logs in with the code that a provider gave in place of a password. FetchTokens trades it for a
 * refresh token, OpenMailbox tries IMAP and SMTP settings that carry this token, and
 * DidOpenMailbox either joins the common way at SetupAccount or tries once more under the name
 * that the provider told. request_.address, signed_in_ and refresh_token_ carry the state between
 * these steps.
 */
#include "engine/frame/mail_server.h"
#include "entity/account_traits.h"
#include "entity/login_method.h"
#include "model/cache/accounts.h"
#include "platform/base/ascii.h"
#include "platform/base/log.h"
#include "protocol/base/error_meaning.h"
#include "protocol/services/oauth_token_manager.h"
#include "ui/framework/global_resources.h"
#include "ui/login_window/login_controller.h"

namespace ui {
namespace {

template <class Config>
std::shared_ptr<const Config> MakeServer(const std::string& host, int port, entity::ConnectionSecurity security,
                                         const std::string& user, const std::string& refresh_token) {
  auto server = std::make_shared<Config>();
  server->host = host;
  server->port = static_cast<uint16_t>(port);
  server->sslType = security;
  server->user = user;
  server->verifyMethod = entity::kByToken;
  server->refreshToken = refresh_token;
  return server;
}

// Puts a changed copy in place of the entry, because known_ still shares the old one. A server
// that is missing or logs in by password is left alone, so a separate SMTP password survives a new
// permission.
template <class Config>
void SetToken(const std::string& refresh_token, std::shared_ptr<const Config>* server) {
  if (!*server || (*server)->verifyMethod != entity::kByToken) return;
  auto changed = std::make_shared<Config>(**server);
  changed->refreshToken = refresh_token;
  *server = std::move(changed);
}

}  // namespace

void LoginController::FetchTokens() {
  const auto did_fetch = [this](const std::string& email, const std::string&, const std::string& refresh_token) {
    DidFetchTokens(email, refresh_token);
  };
  oauth::OAuthTokenManager::GetInstance()->FetchToken(request_.address, request_.provider->kind, request_.code,
                                                      weak_.Bind(did_fetch));
}

void LoginController::DidFetchTokens(const std::string& email, const std::string& refresh_token) {
  // Both servers log in by the refresh token, so nothing can go on without it.
  if (refresh_token.empty()) return Finish({.failure = {.text_id = "STRID_LOGIN_ERROR_DEFAULT"}});
  signed_in_ = email.empty() ? request_.address : email;
  refresh_token_ = refresh_token;
  // One provider lets its users choose among their accounts, the other gives them aliases.
  if (!known_ && request_.provider->kind == oauth::kGoogle) request_.address = signed_in_;
  OpenMailbox(request_.address);
}

// What the account has now stays, but for the permission: the mailbox that it opens has to be the account's own.
void LoginController::OpenMailbox(const std::string& user) {
  entity::AccountInfo account;
  account.meta.type = entity::kImap;
  const ServerConfig& servers = request_.provider->servers;
  const entity::IMAPServerConfig* const imap = known_ ? entity::GetImapServer(*known_) : nullptr;
  // An account that already logs in by token keeps its hosts and ports. A new one, or one that
  // used a password so far, gets the provider's servers.
  if (imap && imap->verifyMethod == entity::kByToken) {
    account.config.IMAPServerConfig = known_->IMAPServerConfig;
    account.config.SMTPServerConfig = known_->SMTPServerConfig;
    SetToken(refresh_token_, &account.config.IMAPServerConfig);
    SetToken(refresh_token_, &account.config.SMTPServerConfig);
  } else {
    account.config.IMAPServerConfig = MakeServer<entity::IMAPServerConfig>(servers.imap_server, servers.imap_port,
                                                                           servers.imap_security, user, refresh_token_);
    account.config.SMTPServerConfig = MakeServer<entity::SMTPServerConfig>(servers.smtp_server, servers.smtp_port,
                                                                           servers.smtp_security, user, refresh_token_);
    // SetupAccount takes the published services of a new account from here.
    servers_ = servers;
  }
  account.config.Type = account.meta.type;
  constexpr int kPriority = 3;
  qx::MailServer::Of(account.meta.type)
      ->CheckLogin(account.config, kPriority,
                   weak_.Bind([this, account](const shared::ErrorPtr& error) { DidOpenMailbox(account, error); }));
}

void LoginController::DidOpenMailbox(const entity::AccountInfo& account, const shared::ErrorPtr& error) {
  if (!error) return SetupAccount(account);
  LOG(ERROR) << "The mailbox does not open with the permission: " << shared::ToText(error);
  const bool refused = mail::MeaningOf(error) == mail::Meaning::kLoginRefused;
  if (!refused) return Fail(error);
  if (platform::EqualsIgnoringCase(signed_in_, request_.address)) {
    return Finish({.failure = {.text_id = "STRID_LOGIN_ERROR_DEFAULT"}});
  }
  // An account that is there keeps its address: going on would put another user's mailbox under
  // it.
  if (known_) return FailOfOther();
  // An alias that only the pages know, or somebody else: the account is named after the mailbox that opens.
  request_.address = signed_in_;
  OpenMailbox(signed_in_);
}

void LoginController::FailOfOther() {
  Finish({.failure = {.text = GetStringById("STRID_LOGIN_OAUTH_NOT_SAME_EMAIL1") + request_.address +
                              GetStringById("STRID_LOGIN_OAUTH_NOT_SAME_EMAIL2")}});
}

}  // namespace ui
