#pragma once

#include <functional>
#include <map>
#include <mutex>
#include <string>

#include "platform/base/exit_manager.h"

namespace oauth {

// Gets tokens from the providers by the maker's relay, and keeps the access token of each address in memory. Any thread
// with a runner, which hears the answer, once.
class OAuthTokenManager {
 public:
  // Empty tokens: it failed.
  using FetchCallback =
      std::function<void(const std::string& email, const std::string& access_token, const std::string& refresh_token)>;
  enum Outcome { kRefreshed = 0, kRefused = 1, kFailed = 2 };  // kRefused: the user has to log in again
  using RefreshCallback = std::function<void(int outcome, const std::string& access_token)>;

  static OAuthTokenManager* GetInstance() { return platform::Lazy<OAuthTokenManager>::Get(); }

  // That which came of this permission: who logs in anew is not let in by an earlier login. "" for none, and for one
  // that is about to run out.
  std::string GetAccessToken(const std::string& email, const std::string& refresh_token) const;
  void SetAccessToken(const std::string& email, const std::string& refresh_token,
                      const std::string& token);  // "": there is none
  void ForgetToken(const std::string& token);     // a server has refused it

  // provider: a ProviderKind. The answer names who has logged in, which may be another than `email`.
  void FetchToken(const std::string& email, int provider, const std::string& code, FetchCallback callback);
  void RefreshToken(const std::string& email, int provider, const std::string& refresh_token, RefreshCallback callback);

 private:
  struct Token {
    std::string text, refresh_token;
    int64_t since;  // platform::TicksMs
  };

  mutable std::mutex lock_;
  std::map<std::string, Token> tokens_;
};

}  // namespace oauth
