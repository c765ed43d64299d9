#pragma once

#include <cstdint>

#include "model/lookup/flow_types.h"
#include "protocol/imap/imap_results.h"

namespace qx {

// Folders of an IMAP account that were only here have been made on its server, where they may have got other paths.
// Stores that, brings the caches in line, and answers. UI thread.
void StorePublishedFolders(int64_t account, const mail::FoldersResult& result, DoneCallback done);

}  // namespace qx
