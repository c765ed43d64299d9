/*
 * Turns the server settings of an account into the session objects with which the protocol code
 * logs in. IMAP and SMTP share a path that can add an OAuth token, while POP3 takes the plain one.
 * The receiving server is chosen from the account's configuration, given directly or found in the
 * cache by id.
 */
#include "model/lookup/session_info.h"

#include "entity/account_traits.h"
#include "entity/login_method.h"
#include "model/cache/accounts.h"

namespace qx {
namespace {

// The three server configurations need the same five fields, and each session type a constructor
// that takes them in this order.
template <class Info, class Config>
std::shared_ptr<Info> CreateSessionInfo(const Config& config) {
  return std::make_shared<Info>(config.host, config.user, config.pass, config.sslType, config.port);
}

template <class Info, class Config>
mail::SessionInfoPtr CreateOAuthSessionInfo(const Config& config) {
  auto info = CreateSessionInfo<Info>(config);
  // For other methods the authentication type stays as the constructor left it, and user and
  // password serve for the login.
  if (config.verifyMethod == entity::kByToken) {
    info->SetAuthType(mail::kAuthTypeOAuth);
    info->SetOAuthToken(config.refreshToken);
  }
  return info;
}

}  // namespace

mail::SessionInfoPtr CreateIMAPSessionInfo(const entity::IMAPServerConfig& config) {
  return CreateOAuthSessionInfo<mail::IMAPSessionInfo>(config);
}

mail::SessionInfoPtr CreatePOPSessionInfo(const entity::POPServerConfig& config) {
  return CreateSessionInfo<mail::POPSessionInfo>(config);
}

mail::SessionInfoPtr CreateSMTPSessionInfo(const entity::SMTPServerConfig& config) {
  return CreateOAuthSessionInfo<mail::SMTPSessionInfo>(config);
}

mail::SessionInfoPtr CreateReceivingSessionInfo(const entity::AccountConfig& config) {
  // IMAP is asked first, so POP3 settings count only if there are none for IMAP.
  if (const auto* const imap = entity::GetImapServer(config)) return CreateIMAPSessionInfo(*imap);
  if (const auto* const pop = entity::GetPopServer(config)) return CreatePOPSessionInfo(*pop);
  return nullptr;
}

mail::SessionInfoPtr CreateReceivingSessionInfo(int64_t account_id) {
  const cache::AccountConfigPtr config = cache::GetAccountConfig(account_id);
  return config ? CreateReceivingSessionInfo(*config) : nullptr;
}

}  // namespace qx
