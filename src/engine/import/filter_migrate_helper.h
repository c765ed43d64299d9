#pragma once

#include <functional>

#include "engine/import/migration_context.h"

namespace migration {

// Adds the rules of the current account's old folder to those that it has here. On the import's thread. False: they
// cannot be stored.
void MigrateFilters(const ContextPtr& context, std::function<void(bool stored)> done);

}  // namespace migration
