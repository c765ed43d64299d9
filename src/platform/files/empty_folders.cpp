#include "platform/files/empty_folders.h"

#include "platform/files/files.h"
#include "platform/files/path.h"

namespace platform {

void DeleteEmptyFolders(std::string folder, std::string_view last) {
  for (; !last.empty() && folder != "/" && IsInside(folder, last); folder = FolderOf(folder)) {
    if (!PathExists(folder)) continue;
    if (!IsFolder(folder) || !ListFolder(folder).empty() || !DeletePath(folder, false)) return;
  }
}

}  // namespace platform
