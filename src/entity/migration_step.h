#pragma once

#include <cstdint>

namespace migration {

// What an account was in the earlier product: AccountMigrationContext::originalType.
enum OldType : int64_t { kMakersMail = 1, kOldPop, kOldImap };

// How far an account has come: AccountMigrationContext::currentMigrationType.
enum AccountStep : int32_t {
  kNotPrepared = 0,
  kStarted,
  kMailboxesMade,
  kUidsTaken,  // from here on its server may be asked for mails
  kPrepared,
  kTakingMails,
  kTakingContacts,
  kTakingFilters,
  kAccountDone,
  kTakingServerMails = 10,
};

}  // namespace migration
