/*
 * Stores the state of an account's move as JSON, reads it back, and decides from it whether mails
 * and folders have to wait. Both decisions read the step, wasHere and mailboxesSynced; the last is
 * not stored, so a context newly filled from JSON has it false until it is set again. A command
 * line switch overrides both.
 */
#include "entity/migration_context.h"

#include "entity/migration_step.h"
#include "platform/base/command_line.h"

namespace entity {
namespace {

shared::Json ToObject(const std::map<std::string, int32_t>& numbers) {
  shared::Json result = shared::Json::MakeObject();
  for (const auto& [key, number] : numbers) result.Set(key, number);
  return result;
}

// Adds to the map without clearing it: keys that the object lacks keep the number they had.
// Without an object nothing changes.
void AddMembers(const shared::Json* object, std::map<std::string, int32_t>* numbers) {
  if (!object) return;
  for (const auto& [key, member] : object->members()) {
    int32_t number = 0;
    member.Read(&number);
    (*numbers)[key] = number;
  }
}

}  // namespace

shared::Json AccountMigrationContext::ToJson() const {
  shared::Json result;
  result.Set("originalType", shared::Json::Number(originalType));
  result.Set("accountType", accountType);
  result.Set("zpId", shared::Json::Number(zpId));
  result.Set("qxId", shared::Json::Number(qxId));
  result.Set("currentMigrationType", currentMigrationType);
  result.Set("mailsCount", mailsCount);
  result.Set("mailsDigest", mailsDigest);
  result.Set("accountPath", accountPath);
  result.Set("noImport", noImport);
  result.Set("allMailsDone", allMailsDone);
  result.Set("accountMbox", ToObject(accountMbox));
  result.Set("mboxIndex", ToObject(mboxIndex));
  if (!serverFolders.empty()) result.Set("serverFolders", serverFolders);
  // What follows is written only for an account that was here before the import; for others it is
  // dropped, even if set.
  if (!wasHere) return result;
  result.Set("wasHere", true);
  result.Set("lastOwnMail", shared::Json::Number(lastOwnMail));
  result.Set("mailsTaken", mailsTaken);
  result.Set("earlierPaths", earlierPaths);
  return result;
}

bool AccountMigrationContext::FromJson(const shared::Json& value) {
  if (!value.IsObject()) return false;
  value.Get("originalType", &originalType);
  value.Get("qxId", &qxId);
  value.Get("zpId", &zpId);
  // Goes through a wider integer and is cut to eight bits: 257 would become 1.
  if (int32_t kind = 0; value.Get("accountType", &kind)) accountType = static_cast<uint8_t>(kind);
  value.Get("currentMigrationType", &currentMigrationType);
  value.Get("mailsCount", &mailsCount);
  value.Get("mailsDigest", &mailsDigest);
  value.Get("accountPath", &accountPath);
  value.Get("noImport", &noImport);
  value.Get("allMailsDone", &allMailsDone);
  value.Get("wasHere", &wasHere);
  value.Get("lastOwnMail", &lastOwnMail);
  value.Get("mailsTaken", &mailsTaken);
  value.Get("earlierPaths", &earlierPaths);
  value.Get("serverFolders", &serverFolders);
  AddMembers(value.Find("accountMbox"), &accountMbox);
  AddMembers(value.Find("mboxIndex"), &mboxIndex);
  return true;
}

}  // namespace entity

namespace migration {
namespace {

// With the switch both functions below answer true for each account, finished ones and those with
// wasHere included.
bool IsSwitchedOff() {
  return platform::CommandLine::ForProcess().Has("no-migration-downlink");
}

}  // namespace

bool IsAccountMigrating(const entity::AccountMigrationContext& context) {
  if (IsSwitchedOff()) return true;
  if (context.wasHere) return false;  // its user works in it
  switch (context.currentMigrationType) {
    case kUidsTaken:
    case kTakingMails:
      // Of the others it is known which mails came; here they would be fetched before they are taken over.
      return context.accountType == entity::kImap && !context.allMailsDone;
    case kTakingContacts:
    case kTakingFilters:
    case kAccountDone:
      return false;
    // Folders come first in this step: while mailboxesSynced is false, mails wait and
    // IsAccountFolderSyncBlocked lets the folders through; once it is true, the two answers swap.
    case kTakingServerMails:
      return !context.mailboxesSynced;
    // The steps before kUidsTaken, kPrepared, and numbers that AccountStep lacks.
    default:
      return true;
  }
}

bool IsAccountFolderSyncBlocked(const entity::AccountMigrationContext& context) {
  const bool needs_them = context.currentMigrationType == kTakingServerMails && !context.mailboxesSynced;
  return IsSwitchedOff() || (!context.wasHere && context.currentMigrationType != kAccountDone && !needs_them);
}

}  // namespace migration
