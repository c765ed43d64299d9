#include "engine/webmail/request_context_getter.h"

#include "model/cache/accounts.h"
#include "protocol/rorav/token_manager.h"

namespace qx {
namespace {

class WebmailContext final : public rorav::RequestContext {
 public:
  explicit WebmailContext(int64_t account) : account_(account) {}
  rorav::TokenProvider* GetTokenProvider() override { return rorav::TokenManager::GetInstance(); }
  int64_t GetAccountId() const override { return account_; }

 private:
  const int64_t account_;
};

}  // namespace

std::shared_ptr<rorav::RequestContext> RequestContextGetter::GetContext(int64_t account) {
  const auto meta = cache::GetAccountMeta(account);
  return meta && meta->type == entity::kWebmail ? std::make_shared<WebmailContext>(account) : nullptr;
}

}  // namespace qx
