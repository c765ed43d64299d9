/*
 * Makes the common answers for requests that can't be served: one for an account that is gone, one
 * for an account in migration.
 */
#include "engine/frame/flow_scheduler.h"

#include "entity/migration_context.h"
#include "model/cache/accounts.h"
#include "platform/base/log.h"

namespace qx {

shared::ErrorPtr MakeNoAccountError(std::string_view function) {
  return shared::MakeLogicError(0, std::string(function), "Account is not exist.");
}

shared::ErrorPtr RefuseWhileMigrating(int64_t account, std::string_view warning) {
  const cache::AccountConfigPtr config = cache::GetAccountConfig(account);
  // A missing config counts as no migration, so null does not prove that the account exists.
  if (!config || !config->MigrationContext || !migration::IsAccountMigrating(*config->MigrationContext)) return nullptr;
  LOG(WARNING) << warning;
  return std::make_shared<shared::Error>(shared::Error::kMigration, 0, "Migration", "Migration is running.");
}

}  // namespace qx
