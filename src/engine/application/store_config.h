#pragma once

#include "protocol/services/store_request.h"

namespace qx {

// Brings the settings that the maker can change without a new release: how many signatures there may be, and the like.
// Until an answer comes, and where there is no such service, those of the last one hold. UI thread.
void LoadStoreConfig();
void DidLoadStoreConfig(bool success, const protocol::StoreValues& values);

}  // namespace qx
