#pragma once

#include "engine/import/migration_context.h"
#include "entity/account_traits.h"
#include "entity/migration_step.h"

namespace migration {

inline entity::AccountKey KeyOf(const AccountRecord& account) {
  return {account.qxId, static_cast<entity::AccountKind>(account.accountType)};
}
inline const entity::AccountTraits& TraitsOf(const AccountRecord& account) {
  return entity::TraitsOf(KeyOf(account).kind);
}

// What the user did to mails there went to their server. What it says today is newer.
inline bool ServerHasMarks(const AccountRecord& account) {
  return account.originalType == kOldImap && TraitsOf(account).learns_changes;
}

// The ids that old mails have of their server name them here, too. An account that was here before may ask it in
// another way today.
inline bool KeepsServerIds(const AccountRecord& account) {
  const entity::AccountTraits& traits = TraitsOf(account);
  return traits.keeps_ids && account.originalType == (traits.keeps_folders ? kMakersMail : kOldPop);
}

}  // namespace migration
