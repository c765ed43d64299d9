#pragma once

#include "entity/account.h"
#include "quorvane/config/config_service.h"

namespace storage {
class AccountStorage;
}

namespace qx {

// What a loaded account brings from QX_DB to the UI thread.
struct AccountContext {
  entity::AccountInfo info;
  config::ConfigValueMap config_values;
};

// QX_DB. False: its settings cannot be read, or it has no login. The account is then left out; its data stay.
bool PrepareAccountOnDBThread(storage::AccountStorage* storage, const entity::AccountMeta& account,
                              AccountContext* context);
// UI thread. The settings of the account go to config::ConfigServiceManager.
void AddAccountToCaches(const entity::AccountInfo& info);

std::string LogAccountKey(entity::AccountKey account);  // "IMAP 7"

}  // namespace qx
