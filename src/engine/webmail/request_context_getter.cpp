#include "engine/webmail/request_context_getter.h"

#include "engine/cloud/velmark_core.h"
#include "model/cache/accounts.h"
#include "protocol/rorav/token_manager.h"

namespace qx {
namespace {

// An account logs in with what is stored of it, whoever asks first.
class StoredLogins final : public rorav::TokenProvider {
 public:
  void GetTokenInfo(int64_t account, rorav::TokenCallback callback) override {
    const cache::AccountConfigPtr config = cache::GetAccountConfig(account);
    auto* const tokens = rorav::TokenManager::GetInstance();
    if (!config || !config->RoravServerConfig) return tokens->GetTokenInfo(account, std::move(callback));
    tokens->Login(account, config->RoravServerConfig->user, config->RoravServerConfig->pass, std::move(callback));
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
  return config && config->Enterprise ? MakeVelmarkContext(account) : nullptr;
}

}  // namespace qx
