#pragma once

#include "entity/account.h"
#include "model/settings/config_service.h"

namespace storage {
class AccountStorage;
}

namespace qx {

// What an account that was loaded brings from QX_DB to the UI thread.
struct AccountContext {
  entity::AccountInfo info;
  config::ConfigValueMap config_values;
};

// QX_DB. False: its settings cannot be read, or they lack the login. The account is then left out; its data stay.
bool PrepareAccountOnDBThread(const storage::AccountStorage& storage, const entity::AccountMeta& account,
                              AccountContext* context);

// UI thread. The account's settings go to config::ConfigServiceManager besides. From now on each change that is queued
// for the account's server is replayed soon.
void AddAccountToCaches(const entity::AccountInfo& info);

}  // namespace qx
