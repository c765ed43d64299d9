#pragma once

#include <cstdint>
#include <functional>

#include "entity/mailbox.h"
#include "model/lookup/flow_types.h"

namespace qx {

// The user deletes a folder with the mails that he has seen in it: `last_seen` was read when he was asked. Where
// another device has put one there since, that comes, the folder stays, and `has_more` runs in place of `done`. UI
// thread, as below.
void ReadLastMail(int64_t account, std::function<void(int64_t id)> done);
void DeleteSeenFolder(const entity::Mailbox& folder, int64_t last_seen, int priority, FolderOperationCallback done,
                      std::function<void()> has_more);

// Goes on with the deletion of folders that an earlier run has begun: mostly it was waiting for many mails to leave
// them. Only empty ones go. What has come since then the user has not seen, and he can delete the folder again.
void DeleteUnwantedFolders(int64_t account);

}  // namespace qx
