#include "protocol/rorav/token_manager.h"

#include "platform/base/log.h"
#include "platform/base/task_runner.h"
#include "platform/base/time.h"
#include "protocol/rorav/login_request.h"
#include "protocol/rorav/mail_response.h"

namespace rorav {
namespace {

TokenCallback PostToCaller(TokenCallback callback) {
  return [home = platform::TaskRunner::Current(), callback = std::move(callback)](const TokenInfoPtr& token,
                                                                                  const shared::ErrorPtr& error) {
    home->Post([callback, token, error] { callback(token, error); });
  };
}

shared::ErrorPtr MakeNoLoginError() {
  LOG(INFO) << "You forgot Login with password first.";
  return MakeInvalidSessionError("token manager login with cache.");
}

TokenInfoPtr WithStamp(const TokenInfo& token, int64_t stamp) {
  auto copy = std::make_shared<TokenInfo>(token);
  copy->stamp = stamp;
  return copy;
}

TokenInfoPtr MakeToken(const std::string& user, const LoginResponse& login) {
  auto token = std::make_shared<TokenInfo>();
  token->user = user;
  token->sid = login.sid;
  token->aid = login.aid;
  token->host = login.host;
  token->viduduze_cookie = login.viduduze_cookie;
  token->auth_token = login.auth_token;
  token->brln_sess_cookie = login.brln_sess_cookie;
  token->stamp = platform::TicksMs();
  return token;
}

shared::ErrorPtr MakeError(const xqp::JsonResult& result, std::string description, std::string user_info = {}) {
  return std::make_shared<shared::Error>(shared::Error::kNet, result.error_code, result.error_domain,
                                         std::move(description), std::move(user_info));
}

using LoginDone = std::function<void(bool success, const LoginResponse& login)>;

void SendLoginRequest(const LoginParam& param, LoginDone done) {
  const auto request = std::make_shared<LoginRequest>(param);
  request->SetResponse(std::make_shared<LoginResponseSerializer>());
  request->Start([done = std::move(done)](xqp::RequestStatus status, const std::shared_ptr<xqp::JsonResult>& result) {
    done(status == xqp::RequestStatus::kSuccess, static_cast<const LoginResponse&>(*result));
  });
}

}  // namespace

void TokenManager::Login(int64_t account, const std::string& user, const std::string& password,
                         TokenCallback callback) {
  callback = PostToCaller(std::move(callback));
  Credentials credentials{user, password};
  RoundPtr round;
  TokenInfoPtr old_token;
  {
    std::lock_guard guard(lock_);
    Account& entry = accounts_[account];
    if (entry.round && entry.round->credentials == credentials) {
      entry.round->waiting.push_back(std::move(callback));
      return;
    }
    // A good token says nothing of another password.
    const bool is_known = entry.credentials && *entry.credentials == credentials;
    if (is_known) old_token = entry.token;
    if (old_token && old_token->IsValid()) return callback(old_token, nullptr);
    if (!entry.credentials) entry.credentials = std::make_unique<Credentials>(credentials);
    round = std::make_shared<Round>(Round{account, std::move(credentials), {std::move(callback)}});
    entry.round = round;
  }
  if (old_token) {
    LOG(INFO) << "token manager check token " << user;
    SendCheckToken(round, *old_token);
  } else {
    LOG(INFO) << "token manager update token " << user;
    SendLogin(round);
  }
}

void TokenManager::GetTokenInfo(int64_t account, TokenCallback callback) {
  std::unique_ptr<Credentials> known;
  {
    std::lock_guard guard(lock_);
    const auto found = accounts_.find(account);
    if (found != accounts_.end() && found->second.credentials) {
      known = std::make_unique<Credentials>(*found->second.credentials);
    }
  }
  if (known) return Login(account, known->user, known->password, std::move(callback));
  PostToCaller(std::move(callback))(nullptr, MakeNoLoginError());
}

void TokenManager::SendCheckToken(const RoundPtr& round, const TokenInfo& token) {
  MailRequestParam param;
  param.SetToken(token);
  const auto request = std::make_shared<GetAttrsRequest>(param);
  request->SetResponse(std::make_shared<MailResponseSerializer>());
  request->Start([this, round](xqp::RequestStatus status, const std::shared_ptr<xqp::JsonResult>&) {
    if (status != xqp::RequestStatus::kSuccess) return SendLogin(round);
    CheckToken(round);
  });
}

void TokenManager::CheckToken(const RoundPtr& round) {
  TokenInfoPtr token;
  {
    std::lock_guard guard(lock_);
    Account* const account = FindCurrent(round);
    if (account && account->token) token = WithStamp(*account->token, platform::TicksMs());
  }
  if (token) {
    LOG(INFO) << "token manager check success, id " << round->account;
    return OnUpdated(round, std::move(token));
  }
  LOG(WARNING) << "token manager check, but token is not exist.";
  SendLogin(round);
}

void TokenManager::SendLogin(const RoundPtr& round) {
  SendLoginRequest(LoginParam(round->credentials.user, round->credentials.password),
                   [this, round](bool success, const LoginResponse& login) {
                     if (!success) return OnUpdateFailed(round, MakeError(login, "token manager login."));
                     auto token = MakeToken(round->credentials.user, login);
                     if (token->IsValid()) return OnUpdated(round, std::move(token));
                     OnUpdateFailed(round, MakeError(login, "token manager login success, but token is invalid."));
                   });
}

TokenManager::Account* TokenManager::FindCurrent(const RoundPtr& round) {
  const auto found = accounts_.find(round->account);
  return found != accounts_.end() && found->second.round == round ? &found->second : nullptr;
}

void TokenManager::OnUpdated(const RoundPtr& round, TokenInfoPtr token) {
  std::lock_guard guard(lock_);
  LOG(INFO) << "token manager update success, id " << round->account;
  if (Account* const account = FindCurrent(round)) {
    account->token = token;
    account->credentials = std::make_unique<Credentials>(round->credentials);
    account->round = nullptr;
  }
  const shared::ErrorPtr error = round->logged_out ? MakeNoLoginError() : nullptr;
  for (const TokenCallback& callback : round->waiting) callback(error ? nullptr : token, error);
}

void TokenManager::OnUpdateFailed(const RoundPtr& round, const shared::ErrorPtr& error) {
  std::lock_guard guard(lock_);
  LOG(ERROR) << "token manager update failure, id " << round->account;
  if (Account* const account = FindCurrent(round)) {
    account->round = nullptr;
    // A wrong password that somebody tries takes nothing from a login that works.
    const bool is_known = *account->credentials == round->credentials;
    if (is_known || error->domain != kLoginErrorDomain) {
      account->token = nullptr;
      account->credentials = std::make_unique<Credentials>(round->credentials);
    }
  }
  for (const TokenCallback& callback : round->waiting) callback(nullptr, error);
}

void TokenManager::Verify(const std::string& user, const std::string& password, bool ignore, VerifyCallback callback) {
  LoginParam param(user, password);
  param.ignore = ignore;
  SendLoginRequest(param, [this, credentials = Credentials{user, password}, callback = std::move(callback)](
                              bool success, const LoginResponse& login) {
    if (!success) return callback(nullptr, MakeError(login, "token manager verify", login.error_message), nullptr);
    const TokenInfoPtr token = MakeToken(credentials.user, login);
    callback(token, nullptr,
             [this, credentials, token](int64_t account) { CommitVerified(account, credentials, token); });
  });
}

void TokenManager::CommitVerified(int64_t account, Credentials credentials, TokenInfoPtr token) {
  const auto round = std::make_shared<Round>(Round{account, std::move(credentials), {}});
  {
    std::lock_guard guard(lock_);
    accounts_[account].round = round;
  }
  OnUpdated(round, std::move(token));
}

void TokenManager::Invalidate(int64_t account) {
  LOG(INFO) << "token manager invalid, id " << account;
  std::lock_guard guard(lock_);
  const auto found = accounts_.find(account);
  if (found != accounts_.end() && found->second.token) found->second.token = WithStamp(*found->second.token, 0);
}

TokenInfoPtr TokenManager::Logout(int64_t account) {
  LOG(INFO) << "token manager logout, id " << account;
  std::lock_guard guard(lock_);
  const auto node = accounts_.extract(account);
  if (!node) return nullptr;
  if (node.mapped().round) node.mapped().round->logged_out = true;
  return node.mapped().token;
}

void TokenManager::Refresh(int64_t account) {
  LOG(INFO) << "token manager refresh, id " << account;
  std::lock_guard guard(lock_);
  if (const auto found = accounts_.find(account); found != accounts_.end()) found->second.token = nullptr;
}

TokenInfoPtr TokenManager::FindToken(int64_t account) const {
  std::lock_guard guard(lock_);
  const auto found = accounts_.find(account);
  return found == accounts_.end() ? nullptr : found->second.token;
}

std::map<int64_t, TokenInfoPtr> TokenManager::GetTokens() const {
  std::lock_guard guard(lock_);
  std::map<int64_t, TokenInfoPtr> tokens;
  for (const auto& [id, account] : accounts_) {
    if (account.token) tokens[id] = account.token;
  }
  return tokens;
}

void TokenManager::UpdatePushToken(std::string token) {
  LOG(INFO) << "token manager update push token";
  std::lock_guard guard(lock_);
  push_token_ = std::move(token);
}

std::string TokenManager::GetPushToken() const {
  std::lock_guard guard(lock_);
  return push_token_;
}

void LoginGroup::Start(Done done) {
  done_ = std::move(done);
  Next();
}

void LoginGroup::Next() {
  if (left_.empty()) return done_(logged_in_);
  const int64_t account = left_.back();
  left_.pop_back();
  TokenManager::GetInstance()->GetTokenInfo(
      account, [self = shared_from_this(), account](const TokenInfoPtr&, const shared::ErrorPtr& error) {
        if (error) {
          LOG(ERROR) << "Login group: " << error;
        } else {
          self->logged_in_.push_back(account);
        }
        self->Next();
      });
}

}  // namespace rorav
