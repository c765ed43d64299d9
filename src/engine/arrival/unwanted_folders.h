#pragma once

#include <cstdint>

namespace qx {

// Goes on with the deletion of folders that an earlier run has begun: mostly it was waiting for many mails to leave
// them. Only empty ones go. What has come since then the user has not seen, and he can delete the folder again. UI
// thread.
void DeleteUnwantedFolders(int64_t account);

}  // namespace qx
