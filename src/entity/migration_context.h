#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <vector>

#include "entity/mail_address.h"
#include "shared/json.h"

namespace entity {

// How far an account has come that was brought over from the earlier product. JSON: the member names, but for the two
// that serve the running migration only.
struct AccountMigrationContext : shared::JsonSeriable {
  shared::Json ToJson() const override;
  bool FromJson(const shared::Json& value) override;
  // Before old mails come it is listed which of them the server has, and where: the user may have moved and deleted
  // some since.
  bool AsksServerFirst() const { return accountType == kImap; }

  int64_t originalType = 0;
  int64_t qxId = 0;         // the account here
  uint8_t accountType = 0;  // an AccountKind
  int64_t zpId = 0;         // the account there
  int32_t currentMigrationType = 0;
  std::string accountPath;
  std::map<std::string, int32_t> accountMbox;  // by mailbox id: the mailbox's number there
  std::map<std::string, int32_t> mboxIndex;    // by mailbox id: where to go on
  std::vector<std::string> serverFolders;      // webmail, by name: folders of the user that its server had
  bool allMailsDone = false, noImport = false;
  int32_t mailsCount = 0;
  int64_t mailsDigest = 0;  // tells whether they are the same ones; 0: stored by an earlier version
  // The import has not made the account: its own mails have ids up to this, and may be among the old ones.
  bool wasHere = false;
  int64_t lastOwnMail = 0;
  int32_t mailsTaken = 0;                 // of the old ones, which it did not have
  std::vector<std::string> earlierPaths;  // as accountPath: what came into it before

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
