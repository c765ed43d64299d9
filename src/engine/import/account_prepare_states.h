#pragma once

#include "engine/import/migration_states.h"

// What an account needs before its mails can come. Each state stores its result with the account's record.
namespace migration {

class AccountStartState final : public StateOf<MigrationState::kAccount> {
 private:
  void Run() override;
};

// Its folders. An account whose mails come from its server gets those from there, too.
class AccountMailboxesState final : public StateOf<MigrationState::kAccount> {
 private:
  void Run() override;
  void DidSaveMailboxes(const entity::Mailboxes& mailboxes);
};

// Which mails its server need not send again.
class AccountUIDLState final : public StateOf<MigrationState::kAccount> {
 private:
  void Run() override;
};

class AccountReadyState final : public StateOf<MigrationState::kAccount> {
 private:
  void Run() override;
};

}  // namespace migration
