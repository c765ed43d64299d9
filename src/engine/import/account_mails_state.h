#pragma once

#include <memory>

#include "engine/import/folder_import.h"
#include "engine/import/migration_states.h"

namespace migration {

// Takes the mails of an account over from its old folder.
class AccountMailsState final : public StateOf<MigrationState::kAccount> {
 private:
  void Run() override;
  void LoadMailboxes();
  void Finish();

  std::unique_ptr<FolderImport> import_;
};

// What the states of an account's mails share. The mails are here, or are not to come: the record says so, and the next
// state follows.
void FinishMails(const ContextPtr& context, platform::WeakBinder* binder);
bool TakesMails(const AccountRecord& account);
FolderImport::Sift SiftKnownMails(const AccountRecord& account);  // of one that was here before
// By type, the inbox first. On QX_DB.
entity::Mailboxes ReadMailboxes(int64_t account);

}  // namespace migration
