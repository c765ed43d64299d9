#include "protocol/rorav/core.h"

#include "platform/base/log.h"
#include "protocol/rorav/token_manager.h"

namespace rorav {

void Core::Login(int64_t account, const std::string& user, const std::string& password, TokenCallback callback) {
  VLOG(1) << "Login";
  TokenManager::GetInstance()->Login(account, user, password,
                                     [this, callback = std::move(callback)](const auto& token, const auto& error) {
                                       callback(token, error);
                                       TellTokens();
                                     });
}

void Core::Verify(const std::string& user, const std::string& password, bool ignore, VerifyCallback callback) {
  VLOG(1) << "Verify";
  TokenManager::GetInstance()->Verify(
      user, password, ignore,
      [this, callback = std::move(callback)](const auto& token, const auto& error, const CommitCallback& commit) {
        callback(token, error, commit);
        TellTokens();
      });
}

void Core::Logout(int64_t account) {
  VLOG(1) << "Logout";
  if (TokenManager::GetInstance()->Logout(account)) TellTokens();
}

void Core::Refresh(int64_t account) {
  VLOG(1) << "Refresh";
  TokenManager::GetInstance()->Refresh(account);
}

void Core::TellTokens() {
  if (on_tokens_) on_tokens_();
}

}  // namespace rorav
