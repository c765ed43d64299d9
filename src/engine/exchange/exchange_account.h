#pragma once

#include <cstdint>
#include <functional>

#include "protocol/exchange/exchange_request.h"

namespace storage {
class AccountStorage;
}

namespace qx {

// What an account knows of its Exchange server: address, login, policy and the key of its folders.

as::ServerPtr GetExchangeServer(int64_t account);  // null: the account is gone, or has none. UI thread

using ServerChange = std::function<void(entity::ActiveSyncServerConfig* server)>;
// In the store, then in the cache. UI thread.
void ChangeExchangeServer(int64_t account, const ServerChange& change, std::function<void(bool stored)> done);
// The halves of it, for whoever stores more in the same transaction.
bool ChangeStoredExchangeServer(storage::AccountStorage* storage, const ServerChange& change);  // QX_DB
void ChangeCachedExchangeServer(int64_t account, const ServerChange& change);                   // UI thread

}  // namespace qx
