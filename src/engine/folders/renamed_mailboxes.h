#pragma once

#include <cstdint>

#include "storage/mail/account_storage.h"

namespace qx {

// For whoever has renamed mailboxes in the store: caches and mail rules follow, and the observers are told. UI thread.
void PublishRenamedMailboxes(int64_t account, const storage::AccountStorage::RenamedMailboxes& renamed);

}  // namespace qx
