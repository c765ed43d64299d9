/*
 * Gathers all who ask for a folder sync into one run and answers them together. The first Sync
 * starts SyncInternal, and Finish posts the answers before it completes the flow.
 */
#include "engine/folders/sync_folders_flow.h"

#include "platform/base/log.h"
#include "shared/thread_manager.h"

namespace qx {

void SyncFoldersFlow::Sync(SyncFoldersCallback callback) {
  if (callback) callbacks_.push_back(std::move(callback));
  // The flag is set before SyncInternal runs, so a Sync made from inside it only joins.
  if (!std::exchange(running_, true)) SyncInternal();
}

void SyncFoldersFlow::Finish(const entity::Mailboxes& mailboxes, const shared::ErrorPtr& error) {
  if (error) LOG(ERROR) << "Folders of account " << account_id_ << " are not synchronised: " << error;
  for (SyncFoldersCallback& callback : std::exchange(callbacks_, {})) {
    shared::PostTaskToMain(
        [callback = std::move(callback), id = account_id_, mailboxes, error] { callback(id, mailboxes, error); });
  }
  Complete();
}

}  // namespace qx
