/*
 * Decides which accounts can make webmail calls and how they log in. GetContext gives an account
 * with a webmail configuration a context whose token provider logs in with the stored user and
 * password. What comes of a login is noted for the rest of the engine before the caller hears of
 * it.
 */
#include "engine/webmail/request_context_getter.h"

#include "engine/accounts/heard_logins.h"
#include "engine/accounts/refused_logins.h"
#include "engine/cloud/velmark_core.h"
#include "model/cache/accounts.h"
#include "protocol/base/error_meaning.h"
#include "protocol/rorav/token_manager.h"
#include "shared/thread_manager.h"

namespace qx {
namespace {

// An account logs in with what is stored of it, whoever asks first.
class StoredLogins final : public rorav::TokenProvider {
 public:
  void GetTokenInfo(int64_t account, rorav::TokenCallback callback) override {
    const cache::AccountConfigPtr config = cache::GetAccountConfig(account);
    auto* const tokens = rorav::TokenManager::GetInstance();
    if (!config || !config->RoravServerConfig) return tokens->GetTokenInfo(account, std::move(callback));
    const auto server = config->RoravServerConfig;
    // A password that was refused is not sent again: the caller gets the earlier error. It comes
    // by a posted task, so the callback does not run inside this call.
    if (const shared::ErrorPtr refusal = RefusedLogins::GetInstance()->FindRefusal(account, server->pass)) {
      shared::PostTaskToMain([callback = std::move(callback), refusal] { callback(nullptr, refusal); });
      return;
    }
    // The password is captured so that a refusal is noted against the one that was tried, even if
    // another is stored by then.
    tokens->Login(account, server->user, server->pass,
                  [account, password = server->pass, callback = std::move(callback)](const rorav::TokenInfoPtr& token,
                                                                                     const shared::ErrorPtr& error) {
                    const bool is_refused = mail::MeaningOf(error) == mail::Meaning::kLoginRefused;
                    if (is_refused) RefusedLogins::GetInstance()->DidRefuse(account, password, error);
                    // Only success or a refusal says something about the login; other errors count
                    // for reach alone.
                    if (!error || is_refused) HearLogin(account, !error);
                    HearReach(account, error);
                    callback(token, error);
                  });
  }
  void Invalidate(int64_t account) override { rorav::TokenManager::GetInstance()->Invalidate(account); }
};

class WebmailContext final : public rorav::RequestContext {
 public:
  explicit WebmailContext(int64_t account) : account_(account) {}
  rorav::TokenProvider* GetTokenProvider() override { return platform::Lazy<StoredLogins>::Get(); }
  int64_t GetAccountId() const override { return account_; }

 private:
  const int64_t account_;
};

}  // namespace

std::shared_ptr<rorav::RequestContext> RequestContextGetter::GetContext(int64_t account) {
  const auto config = cache::GetAccountConfig(account);
  if (config && config->RoravServerConfig) return std::make_shared<WebmailContext>(account);
  // Null tells the caller that the account has no webmail calls.
  return config && config->Enterprise ? MakeVelmarkContext(account) : nullptr;
}

}  // namespace qx
