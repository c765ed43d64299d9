#include "protocol/services/oauth_token_manager.h"

#include "platform/base/log.h"
#include "platform/base/time.h"
#include "protocol/services/oauth_token_request.h"

namespace oauth {

using xqp::JsonResult;
using xqp::RequestStatus;

std::string OAuthTokenManager::GetAccessToken(const std::string& email, const std::string& refresh_token) const {
  constexpr int64_t kLifetimeMs = 50 * 60 * 1000;  // they are good for an hour
  std::lock_guard guard(lock_);
  const auto found = tokens_.find(email);
  if (found == tokens_.end() || found->second.refresh_token != refresh_token) return {};
  return platform::TicksMs() - found->second.since < kLifetimeMs ? found->second.text : "";
}

void OAuthTokenManager::SetAccessToken(const std::string& email, const std::string& refresh_token,
                                       const std::string& token) {
  std::lock_guard guard(lock_);
  if (token.empty()) {
    tokens_.erase(email);
  } else {
    tokens_[email] = {token, refresh_token, platform::TicksMs()};
  }
}

void OAuthTokenManager::ForgetToken(const std::string& token) {
  std::lock_guard guard(lock_);
  std::erase_if(tokens_, [&](const auto& entry) { return entry.second.text == token; });
}

void OAuthTokenManager::FetchToken(const std::string& email, int provider, const std::string& code,
                                   FetchCallback callback) {
  LOG(INFO) << "OAuth fetch token with email " << email;
  const auto did_fetch = [this, email, callback = std::move(callback)](RequestStatus status,
                                                                       const std::shared_ptr<JsonResult>& answer) {
    if (status != RequestStatus::kSuccess) {
      const auto* const failed = dynamic_cast<const xqp::FetchOAuthTokenResult*>(answer.get());
      LOG(ERROR) << "OAuth fetch token failure, " << (failed ? failed->error + ", " + failed->error_description : "");
      return callback(email, "", "");
    }
    const auto& result = static_cast<const xqp::FetchOAuthTokenResult&>(*answer);
    LOG(INFO) << "OAuth fetch token success.";
    SetAccessToken(result.email, result.refresh_token, result.access_token);
    callback(result.email, result.access_token, result.refresh_token);
  };
  xqp::MakeFetchOAuthTokenRequest({code, provider})->Start(did_fetch);
}

void OAuthTokenManager::RefreshToken(const std::string& email, int provider, const std::string& refresh_token,
                                     RefreshCallback callback) {
  LOG(INFO) << "OAuth refresh token.";
  const auto did_refresh = [this, email, refresh_token, callback = std::move(callback)](
                               RequestStatus status, const std::shared_ptr<JsonResult>& answer) {
    if (status == RequestStatus::kSuccess) {
      const auto& result = static_cast<const xqp::RefreshOAuthTokenResult&>(*answer);
      LOG(INFO) << "OAuth refresh token success.";
      SetAccessToken(email, refresh_token, result.access_token);
      return callback(result.access_token.empty() ? kFailed : kRefreshed, result.access_token);
    }
    const auto* const failed = dynamic_cast<const xqp::RefreshOAuthTokenResult*>(answer.get());
    LOG(ERROR) << "OAuth refresh token failure, " << (failed ? failed->error + ", " + failed->error_description : "");
    const bool refused =
        answer->error_domain == xqp::kRefreshOAuthTokenDomain && answer->error_code == xqp::kTokenRefused;
    if (refused) SetAccessToken(email, refresh_token, "");
    callback(refused ? kRefused : kFailed, "");
  };
  xqp::MakeRefreshOAuthTokenRequest({refresh_token, provider})->Start(did_refresh);
}

}  // namespace oauth
