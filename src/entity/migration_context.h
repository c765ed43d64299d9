#pragma once

#include <cstdint>
#include <map>
#include <string>

#include "entity/mail_address.h"
#include "shared/json.h"

namespace entity {

// How far an account has come that was brought over from the earlier product. JSON: the member names, but for the two
// that serve the running migration only.
struct AccountMigrationContext : shared::JsonSeriable {
  shared::Json ToJson() const override;
  bool FromJson(const shared::Json& value) override;
  bool IsImapFromOriginType1() const { return originalType == kWebmail && accountType == kImap; }

  int64_t originalType = 0;
  int64_t qxId = 0;         // the account here
  uint8_t accountType = 0;  // an AccountKind
  int64_t zpId = 0;         // the account there
  int32_t currentMigrationType = 0;
  std::string accountPath;
  std::map<std::string, int32_t> accountMbox;  // by mailbox id: the mailbox's number there
  std::map<std::string, int32_t> mboxIndex;    // by mailbox id: where to go on
  bool allMailsDone = false, noImport = false;
  int32_t mailsCount = 0;

  std::string email;
  bool mailboxesSynced = false;
};

}  // namespace entity

namespace migration {

// The account's mails are still being brought over: its server is left alone until then.
bool IsAccountMigrating(const entity::AccountMigrationContext& context);
// Likewise its folders.
bool IsAccountFolderSyncBlocked(const entity::AccountMigrationContext& context);

}  // namespace migration
