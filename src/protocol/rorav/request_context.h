#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string>

#include "shared/error.h"

namespace rorav {

// What the webmail server has given for a login.
struct TokenInfo {
  // All that a token of a login needs is there, and it was confirmed less than two minutes ago.
  bool IsValid() const;

  std::string user;
  std::string sid;
  std::string aid;  // the account's name with the server
  std::string host;
  std::string viduduze_cookie;
  std::string auth_token;
  std::string brln_sess_cookie;
  int64_t stamp = 0;         // TicksMs of the last confirmation; 0: it must be confirmed before it is used
  bool cookie_mode = false;  // made of the cookies of a web login: only user, aid and brln_sess_cookie are there
};
using TokenInfoPtr = std::shared_ptr<const TokenInfo>;
using TokenCallback = std::function<void(const TokenInfoPtr& token, const shared::ErrorPtr& error)>;  // one is null

// What a refused session is told as: the account's token is then confirmed anew.
shared::ErrorPtr MakeInvalidSessionError(std::string description);

// Gives out the tokens of some accounts. Any thread with a runner, which hears the answer, in a task.
class TokenProvider {
 public:
  virtual ~TokenProvider() = default;
  virtual void GetTokenInfo(int64_t account, TokenCallback callback) = 0;
  virtual void Invalidate(int64_t account) = 0;  // the server has refused the token
};

// Who asks the webmail server.
class RequestContext {
 public:
  virtual ~RequestContext() = default;
  virtual TokenProvider* GetTokenProvider() = 0;
  virtual int64_t GetAccountId() const = 0;
};

class ContextProvider {
 public:
  virtual ~ContextProvider() = default;
  virtual std::shared_ptr<RequestContext> GetContext(int64_t account) = 0;  // null: it has no webmail
};

}  // namespace rorav
