#pragma once

#include <string>

#include "engine/import/migration_context.h"
#include "entity/account.h"
#include "protocol/config/local_config.h"

namespace migration {

// Makes an account of the settings that lie in record->accountPath; the record gets its kinds, address and whether its
// mails are wanted. kNone: it is one of ours now. On the import's thread.
AccountFault ConvertAccount(const LocalConfig::Table& known_servers, AccountRecord* record,
                            entity::AccountInfo* account);

}  // namespace migration
