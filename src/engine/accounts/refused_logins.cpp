#include "engine/accounts/refused_logins.h"

#include "model/cache/accounts.h"

namespace qx {

shared::ErrorPtr RefusedLogins::FindRefusal(int64_t account, const std::string& password) {
  const auto found = refused_.find(account);
  if (found == refused_.end()) return nullptr;
  const cache::AccountConfigPtr config = cache::GetAccountConfig(account);
  if (!config || config->Authentication || found->second.password != password) {
    refused_.erase(found);
    return nullptr;
  }
  return found->second.pauses.MayTry() ? nullptr : found->second.refusal;
}

void RefusedLogins::DidRefuse(int64_t account, const std::string& password, const shared::ErrorPtr& refusal) {
  Refused& refused = refused_[account];
  if (refused.password != password) refused = {.password = password};
  refused.refusal = refusal;
  refused.pauses.DidRefuse();
}

void RefusedLogins::LetBeTried(int64_t account) {
  if (const auto found = refused_.find(account); found != refused_.end()) found->second.pauses.LetBeTried();
}

}  // namespace qx
