#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "platform/base/exit_manager.h"
#include "protocol/rorav/request_context.h"

namespace rorav {

// Keeps the logins of webmail accounts and the token of each. A token is used for two minutes, then the server is asked
// whether it still knows it; if not, the account logs in anew. Who wants the same meanwhile waits for that one answer.
// Any thread with a runner; answers come there, in a task.
class TokenManager final : public TokenProvider {
 public:
  // Makes of a login that was found good that of an account.
  using CommitCallback = std::function<void(int64_t account)>;
  using VerifyCallback =
      std::function<void(const TokenInfoPtr& token, const shared::ErrorPtr& error, const CommitCallback& commit)>;

  static TokenManager* GetInstance() { return platform::Lazy<TokenManager>::Get(); }

  // Remembers the user's name and password, too, unless the server refuses them and others are known.
  void Login(int64_t account, const std::string& user, const std::string& password, TokenCallback callback);
  void GetTokenInfo(int64_t account, TokenCallback callback) override;
  void Invalidate(int64_t account) override;
  void Verify(const std::string& user, const std::string& password, bool ignore, VerifyCallback callback);
  TokenInfoPtr Logout(int64_t account);  // the token that it had, or null
  void Refresh(int64_t account);         // forgets the token

  TokenInfoPtr FindToken(int64_t account) const;  // null; it may be too old
  std::map<int64_t, TokenInfoPtr> GetTokens() const;

  // With which the push service knows this client.
  void UpdatePushToken(std::string token);
  std::string GetPushToken() const;

 private:
  friend class platform::Lazy<TokenManager>;
  struct Credentials {
    std::string user, password;
    bool operator==(const Credentials&) const = default;
  };
  // One way to a token, for all who wait for it.
  struct Round {
    const int64_t account;
    const Credentials credentials;
    std::vector<TokenCallback> waiting;
    bool logged_out = false;
  };
  using RoundPtr = std::shared_ptr<Round>;
  struct Account {
    std::unique_ptr<const Credentials> credentials;
    TokenInfoPtr token;
    RoundPtr round;  // the last; an earlier one with another password changes nothing any more
  };
  TokenManager() = default;

  void SendCheckToken(const RoundPtr& round, const TokenInfo& token);
  void CheckToken(const RoundPtr& round);
  void SendLogin(const RoundPtr& round);
  void OnUpdated(const RoundPtr& round, TokenInfoPtr token);
  void OnUpdateFailed(const RoundPtr& round, const shared::ErrorPtr& error);
  Account* FindCurrent(const RoundPtr& round);  // null: its outcome changes nothing
  void CommitVerified(int64_t account, Credentials credentials, TokenInfoPtr token);

  mutable std::mutex lock_;  // guards all below, and the rounds
  std::map<int64_t, Account> accounts_;
  std::string push_token_;
};

// Gets the tokens of several accounts, one after the other, from the last to the first. `done` hears whose it has got.
class LoginGroup : public std::enable_shared_from_this<LoginGroup> {
 public:
  using Done = std::function<void(const std::vector<int64_t>& accounts)>;

  explicit LoginGroup(std::vector<int64_t> accounts) : left_(std::move(accounts)) {}
  void Start(Done done);

 private:
  void Next();

  std::vector<int64_t> left_, logged_in_;
  Done done_;
};

}  // namespace rorav
