#pragma once

#include <memory>
#include <string>

#include "protocol/channel/command_request.h"

namespace xqp {

inline constexpr char kFetchOAuthTokenDomain[] = "XQPFetchOauthToken";
inline constexpr char kRefreshOAuthTokenDomain[] = "XQP refresh oauth token error domain";
// Error codes of the second.
enum RefreshOAuthTokenError { kTokenRefused = 1, kTokenAnswerUnreadable = 2, kTokenServiceFails = 3 };

struct OAuthTokenParam : RequestParam {
  OAuthTokenParam(std::string text, int provider);
  std::string text;  // the authorization code, or the refresh token
  int provider;      // oauth::ProviderKind
};

struct FetchOAuthTokenResult final : JsonResult {
  std::string access_token, refresh_token, email, error, error_description;
};
struct RefreshOAuthTokenResult final : JsonResult {
  std::string access_token, error, error_description;
};

// The maker's relay holds the secrets with which a provider makes tokens of a code, and new ones of a refresh token.
std::shared_ptr<Request> MakeFetchOAuthTokenRequest(const OAuthTokenParam& param);
std::shared_ptr<Request> MakeRefreshOAuthTokenRequest(const OAuthTokenParam& param);

}  // namespace xqp
