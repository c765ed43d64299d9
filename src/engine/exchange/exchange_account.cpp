#include "engine/exchange/exchange_account.h"

#include "model/cache/accounts.h"
#include "shared/thread_manager.h"
#include "storage/account/account_config_provider.h"
#include "storage/app/main_storage.h"
#include "storage/mail/account_storage.h"

namespace qx {

as::ServerPtr GetExchangeServer(int64_t account) {
  const cache::AccountConfigPtr config = cache::GetAccountConfig(account);
  return config ? config->ActiveSyncServerConfig : nullptr;
}

bool ChangeStoredExchangeServer(storage::AccountStorage* storage, const ServerChange& change) {
  std::shared_ptr<const entity::ActiveSyncServerConfig> stored;
  if (!storage->config_provider()->GetActiveSyncServerConfig(&stored) || !stored) return false;
  const auto changed = std::make_shared<entity::ActiveSyncServerConfig>(*stored);
  change(changed.get());
  return storage->config_provider()->SetActiveSyncServerConfig(changed);
}

void ChangeCachedExchangeServer(int64_t account, const ServerChange& change) {
  const as::ServerPtr known = GetExchangeServer(account);
  if (!known) return;
  const auto changed = std::make_shared<entity::ActiveSyncServerConfig>(*known);
  change(changed.get());
  cache::SetActiveSyncConfig(account, changed);
}

void ChangeExchangeServer(int64_t account, const ServerChange& change, std::function<void(bool stored)> done) {
  const auto store = [=] {
    storage::AccountStorage* const storage = storage::GetAccountStorage(account);
    return storage && storage->ExecuteInTransaction([&] { return ChangeStoredExchangeServer(storage, change); });
  };
  const auto reply = [=](bool stored) {
    if (stored) ChangeCachedExchangeServer(account, change);
    done(stored);
  };
  if (!shared::PostTaskForResult(shared::QX_DB, store, reply)) reply(false);
}

}  // namespace qx
