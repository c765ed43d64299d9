/*
 * Tells which accounts log in by token, and gets such a token through the session services on a
 * worker thread, so that the caller never waits for the network.
 */
#include "model/lookup/access_token.h"

#include "entity/account_traits.h"
#include "entity/login_method.h"
#include "platform/base/worker_pool.h"
#include "platform/sockets/blocking_stream.h"
#include "protocol/base/session_services.h"

namespace qx {

bool UsesAccessToken(const entity::AccountConfig& config) {
  const entity::IMAPServerConfig* const server = entity::GetImapServer(config);
  return server && server->verifyMethod == entity::kByToken;
}

void GetAccessToken(const entity::AccountConfig& config,
                    std::function<void(const std::string& token, bool refused)> callback) {
  using Token = mail::SessionServices::Token;
  const auto get = mail::GetSessionServices().get_access_token;
  // The account must have IMAP settings, as they are read here without a check.
  const entity::IMAPServerConfig& imap = *config.IMAPServerConfig;
  mail::IMAPSessionInfo info(imap.host, imap.user, "", imap.sslType, imap.port);
  info.SetAuthType(mail::kAuthTypeOAuth);
  info.SetOAuthToken(imap.refreshToken);
  // Takes copies, since `config` may be gone when the worker runs.
  const auto ask = [get, info] {
    std::string token;
    const auto canceller = std::make_shared<platform::Canceller>();
    // With no service the answer is a refusal. A result that is neither Ok nor Refused gives ""
    // and false: no token now, but no new login needed.
    const Token result = get ? get(info, "", canceller.get(), &token) : Token::Refused;
    return std::pair(result == Token::Ok ? token : "", result == Token::Refused);
  };
  platform::WorkerPool::PostForResult(
      ask, [callback = std::move(callback)](const auto& answer) { callback(answer.first, answer.second); });
}

}  // namespace qx
