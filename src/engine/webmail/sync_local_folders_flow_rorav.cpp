#include "engine/webmail/sync_local_folders_flow_rorav.h"

#include <algorithm>

#include "engine/folders/renamed_mailboxes.h"
#include "engine/frame/flow_scheduler.h"
#include "protocol/rorav/core.h"
#include "shared/thread_manager.h"
#include "storage/app/main_storage.h"
#include "storage/mail/mailbox_provider.h"

namespace qx {
namespace {

constexpr const char* kName = "qx::SyncLocalFoldersFlowRorav";

}  // namespace

bool StoreCreatedFolders(int64_t account, const CreatedFolders& created) {
  storage::AccountStorage* const storage = storage::GetAccountStorage(account);
  return storage && storage->ExecuteInTransaction([&] {
    return std::ranges::all_of(created, [&](const auto& folder) {
      CreatedFolders renamed;
      return storage->RenameMailbox(folder.first, folder.second, 0, &renamed) &&
             storage->mailbox_provider()->UpdateSyncState(folder.second.Id, entity::kOnServer);
    });
  });
}

void SyncLocalFoldersFlowRorav::DoSyncLocalFolders(const entity::Mailboxes& local) {
  left_ = local;
  DoCreate();
}

void SyncLocalFoldersFlowRorav::DoCreate() {
  if (left_.empty()) return DoStore(nullptr);
  const entity::Mailbox mailbox = left_.back();
  left_.pop_back();
  rorav::Core::GetInstance()->CreateFolder(
      account_id_, "", mailbox.DisplayName,
      weak_.Bind([this, mailbox](const shared::ErrorPtr& error, const std::string& id) {
        const bool refused = error && error->domain == rorav::kMailErrorDomain &&
                             error->code >= rorav::kTooManyFolders && error->code <= rorav::kFolderHasMails;
        if (error && !refused) return DoStore(error);
        if (refused) {
          GiveUp(mailbox);
        } else {
          created_.emplace_back(mailbox.Id, mailbox);
          created_.back().second.Id = id;
          created_.back().second.SyncState = entity::kOnServer;
        }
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
        PublishRenamedMailboxes(account_id_, created_);
        Finish(true, error);
      }));
  if (!posted) Finish(false, MakeNoAccountError(kName));
}

}  // namespace qx
