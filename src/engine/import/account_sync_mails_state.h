#pragma once

#include <memory>
#include <set>
#include <string>

#include "engine/import/folder_import.h"
#include "engine/import/migration_states.h"
#include "engine/import/server_listing.h"

namespace migration {

// Takes the mails of an account over whose server has most of them, though maybe in other folders: the user sorted them
// where only he could see it. First all that the server has is listed. Then each old mail that is among these gives its
// text, its folder and its star to the server's, and the others are stored as they are. What the user has moved or
// deleted since the listing began stays so. When the server refuses, he can do without the listing: the account's
// record says kTakingMails then. Where all lies here, it is done without a server that does not answer.
class AccountSyncMailsState final : public StateOf<MigrationState::kAccount> {
 private:
  void Run() override;

  // The steps, in the order in which they run.
  void ListServer();
  void DidBeginListing(const ServerListing::NextUids& next_uids);
  void DidListServer(const shared::ErrorPtr& error);
  void ReadKnownFolders();
  void MakeMailboxes(const entity::Mailboxes& known);
  void LoadMailboxes();
  FolderImport::Sift MakeSift() const;
  void Finish();

  bool is_server_skipped_ = false;
  std::unique_ptr<FolderImport> import_;
};

}  // namespace migration
