/*
 * Reads the folder key of an account, and writes it to both the cache and the store.
 */
#include "engine/exchange/hierarchy_command.h"

#include "engine/exchange/exchange_account.h"
#include "shared/thread_manager.h"
#include "storage/app/main_storage.h"
#include "storage/mail/account_storage.h"

namespace qx {

std::string HierarchyCommand::GetKey(int64_t account) {
  const as::ServerPtr server = GetExchangeServer(account);
  return server ? server->sync_key : "";
}

void HierarchyCommand::SetKey(int64_t account, const std::string& key, const std::function<void(bool stored)>& done) {
  const auto set_key = [key](entity::ActiveSyncServerConfig* server) { server->sync_key = key; };
  const auto store = [=] {
    storage::AccountStorage* const storage = storage::GetAccountStorage(account);
    return storage && storage->ExecuteInTransaction([&] { return ChangeStoredExchangeServer(storage, set_key); });
  };
  // The cache changes at once and the store later on QX_DB, so done tells only of the store. After
  // false the cache holds the new key all the same, and the caller has to set it back.
  ChangeCachedExchangeServer(account, set_key);
  if (!shared::PostTaskForResult(shared::QX_DB, store, done)) done(false);
}

}  // namespace qx
