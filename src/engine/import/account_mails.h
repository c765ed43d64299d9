#pragma once

#include <cstdint>

#include "engine/import/migration_context.h"

// What the machine asks of the mails of an account.
namespace migration {

// The state that brings the current account to `step`: kStarted to kPrepared, kTakingMails or kTakingServerMails. Null:
// there is none.
StatePtr MakeAccountMailsState(AccountStep step);

// By the index files alone, on the import's thread.
struct MailCount {
  int32_t mails = 0;
  int64_t bytes = 0;
  int64_t digest = 0;  // of which mails there are, in whatever folders, and of how much lies there of their messages
};
MailCount CountMails(const AccountRecord& account);

}  // namespace migration
