#pragma once

#include "engine/import/migration_context.h"
#include "entity/account_traits.h"

namespace migration {

inline entity::AccountKey KeyOf(const AccountRecord& account) {
  return {account.qxId, static_cast<entity::AccountKind>(account.accountType)};
}
inline const entity::AccountTraits& TraitsOf(const AccountRecord& account) {
  return entity::TraitsOf(KeyOf(account).kind);
}

}  // namespace migration
