/*
 * Makes the folders that exist only here on the server, one after another, and then gives them
 * their new ids in local storage. DoCreate takes a folder from left_, notes it in created_ under
 * its old id and calls itself until left_ is empty or an error that is no refusal stops it.
 * DoStore then stores on the database thread whatever was made up to that point, and publishes the
 * new ids. A folder of the same name that the server already has is taken over instead of made a
 * second time.
 */
#include "engine/webmail/sync_local_folders_flow_rorav.h"

#include <algorithm>

#include "engine/folders/folder_service.h"
#include "engine/folders/renamed_mailboxes.h"
#include "engine/frame/flow_scheduler.h"
#include "model/lookup/mailbox_cache_util.h"
#include "protocol/base/error_meaning.h"
#include "protocol/rorav/core.h"
#include "shared/thread_manager.h"
#include "storage/app/main_storage.h"
#include "storage/mail/mail_meta_provider.h"
#include "storage/mail/mail_property_provider.h"
#include "storage/mail/mailbox_provider.h"

namespace qx {
namespace {

constexpr const char* kName = "qx::SyncLocalFoldersFlowRorav";

// They were only here. Those that the server has all the same, in its inbox or thrown away by another client, go into
// the new folder there, as if the user had just moved them. The others stay as they are.
bool FileImportedMails(storage::AccountStorage* storage, const std::string& mailbox) {
  // SettleMails in the import flow reads the sorted mark: with it, a mail that the server has in
  // another folder gets a move queued into this one.
  std::vector<int64_t> mails;
  return storage->mailmeta_provider()->GetMailIdsByImported(entity::kNothingToUpload, mailbox, &mails) &&
         storage->mailmeta_provider()->SetImported(mails, entity::kNotReconciled) &&
         std::ranges::all_of(mails, [&](int64_t mail) { return storage->property_provider()->SetSorted(mail); });
}

}  // namespace

bool StoreCreatedFolders(int64_t account, const CreatedFolders& created) {
  storage::AccountStorage* const storage = storage::GetAccountStorage(account);
  return storage && storage->ExecuteInTransaction([&] {
    // The rename has to come first, because the mails are then looked up under the new id. The
    // first step that fails ends the loop and makes the whole transaction report false.
    return std::ranges::all_of(created, [&](const auto& folder) {
      CreatedFolders renamed;
      return storage->RenameMailbox(folder.first, folder.second, 0, &renamed) &&
             storage->mailbox_provider()->UpdateSyncState(folder.second.Id, entity::kOnServer) &&
             FileImportedMails(storage, folder.second.Id);
    });
  });
}

std::string FindFolderOnServer(int64_t account, const std::string& name) {
  const entity::Mailboxes folders = cache::GetMailboxes(account);
  // A folder that is only here can bear the same name, so the sync state has to match, too. Names
  // are compared exactly, including case.
  const auto found = std::ranges::find_if(folders, [&](const entity::Mailbox& folder) {
    return folder.SyncState == entity::kOnServer && folder.Type == entity::kUserFolder && folder.DisplayName == name;
  });
  return found == folders.end() ? "" : found->Id;
}

void SyncLocalFoldersFlowRorav::DoSyncLocalFolders(const entity::Mailboxes& local) {
  left_ = local;
  DoCreate();
}

void SyncLocalFoldersFlowRorav::DoCreate() {
  if (left_.empty()) return DoStore(nullptr);
  // A copy, because pop_back destroys the element and the callbacks below need it later.
  const entity::Mailbox mailbox = left_.back();
  left_.pop_back();
  const auto take = [this, mailbox](const std::string& id) {
    created_.emplace_back(mailbox.Id, mailbox);
    created_.back().second.Id = id;
    created_.back().second.SyncState = entity::kOnServer;
    DoCreate();
  };
  const std::string made = FindFolderOnServer(account_id_, mailbox.DisplayName);
  if (!made.empty()) return take(made);
  rorav::Core::GetInstance()->CreateFolder(
      account_id_, "", mailbox.DisplayName,
      weak_.Bind([this, mailbox, take](const shared::ErrorPtr& error, const std::string& id) {
        // Relies on the refusal codes lying next to each other, from kTooManyFolders to
        // kFolderHasMails.
        const bool refused = error && error->domain == rorav::kMailErrorDomain &&
                             error->code >= rorav::kTooManyFolders && error->code <= rorav::kFolderHasMails;
        const bool may_be_there =
            error && (mail::IsAnswerLost(*error) || (refused && error->code == rorav::kFolderExists));
        // The flag is set only when this branch is tried, so the folders are listed once at most.
        // A second lost answer ends the run, and a second kFolderExists gives up the folder.
        if (may_be_there && !std::exchange(has_listed_, true)) {
          // Put back so that DoCreate takes the same folder again and can find it by name in the
          // fresh list.
          left_.push_back(mailbox);
          return SyncFolders(
              account_id_, 2,
              weak_.Bind([this, error](int64_t, const entity::Mailboxes&, const shared::ErrorPtr& fault) {
                // If the listing fails, the first error is passed on, not the one of the listing.
                fault ? DoStore(error) : DoCreate();
              }));
        }
        if (error && !refused) return DoStore(error);
        if (!refused) return take(id);
        // A refusal concerns this folder alone, so the others still get their turn.
        GiveUp(mailbox);
        DoCreate();
      }));
}

// error: why the rest has to wait for the next time.
void SyncLocalFoldersFlowRorav::DoStore(const shared::ErrorPtr& error) {
  if (created_.empty()) return Finish(false, error);
  const bool posted = shared::PostTaskForResult(
      shared::QX_DB, [account = account_id_, created = created_] { return StoreCreatedFolders(account, created); },
      weak_.Bind([this, error](bool stored) {
        if (!stored) return Finish(false, shared::MakeDatabaseError(0, kName, "Folders cannot be stored."));
        // Only after the transaction has succeeded, so that nobody is told of ids that the storage
        // does not have.
        PublishRenamedMailboxes(account_id_, created_);
        Finish(true, error);
      }));
  if (!posted) Finish(false, MakeNoAccountError(kName));
}

}  // namespace qx
