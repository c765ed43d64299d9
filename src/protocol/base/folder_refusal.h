#pragma once

#include "shared/error.h"

namespace mail {

// Why a server did not make, rename, move or delete a folder, whatever protocol it speaks: what the user can mend. No
// connection, a refused login and their kind are meanings of error_meaning.h.
enum class FolderRefusal {
  kOther,
  kTooMany,
  kNameExists,
  kInvalidName,
  kGone,  // the folder itself
  kParentGone,
  kInvalidParent,
  kHasSubfolders,
  kHasMails
};
FolderRefusal FolderRefusalOf(const shared::Error& error);

}  // namespace mail
