#pragma once

#include <cstdint>

#include "model/lookup/flow_types.h"
#include "protocol/imap/imap_results.h"
#include "storage/mail/account_storage.h"

namespace qx {

// Folders of an IMAP account that were only here have been made on its server, where they may have got other paths.
// Stores that, brings the caches in line, and answers. UI thread.
void StorePublishedFolders(int64_t account, const mail::FoldersResult& result, DoneCallback done);

// For whoever has renamed mailboxes in the store: caches and mail rules follow, and the observers are told. UI thread.
void PublishRenamedMailboxes(int64_t account, const storage::AccountStorage::RenamedMailboxes& renamed);

}  // namespace qx
