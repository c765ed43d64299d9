#pragma once

#include <string>

#include "entity/account.h"
#include "protocol/config/local_config.h"

namespace migration {

using AccountRecord = entity::AccountMigrationContext;

// Makes an account of the settings that lie in record->accountPath; the record gets its kinds, address and whether its
// mails are wanted. False: it cannot be one of ours. On the import's thread.
bool ConvertAccount(const LocalConfig::Table& known_servers, AccountRecord* record, entity::AccountInfo* account);

}  // namespace migration
