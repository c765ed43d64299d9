/*
 * Makes a temporary folder that can hold originals under their own names, and deletes it with its
 * contents in the destructor unless Keep was called. An empty path_ means that there is nothing to
 * delete, before Create and after Keep alike.
 */
#include "install/backup_folder.h"

#include "platform/base/log.h"
#include "platform/files/files.h"
#include "platform/files/path.h"

namespace installer {

BackupFolder::~BackupFolder() {
  if (!path_.empty()) platform::DeletePath(path_, true);
}

bool BackupFolder::Create(const std::string& parent) {
  path_ = platform::CreateTemporaryFolder(parent, "scoped_dir_");
  if (path_.empty()) LOG(ERROR) << "Failed to get backup path in folder " << parent;
  return !path_.empty();
}

std::string BackupFolder::PathFor(const std::string& original) const {
  // Only the last part of the original path counts, so /a/x and /b/x would share one place.
  return platform::JoinPath(path_, platform::NameOf(original));
}

bool BackupFolder::Holds(const std::string& original) const {
  return !path_.empty() && platform::GetFileInfo(PathFor(original)).has_value();
}

void BackupFolder::Keep() {
  const std::string temp_folder = platform::FolderOf(path_), name = platform::NameOf(path_);
  // Beside the temporary folder, or under a name that is not deleted with it.
  for (const std::string& place :
       {platform::JoinPath(platform::FolderOf(temp_folder), name), platform::JoinPath(temp_folder, "kept_" + name)}) {
    if (!platform::MovePath(path_, place)) continue;
    path_ = place;
    break;
  }
  LOG(ERROR) << "What could not be put back is in " << path_;
  // Without a path the destructor leaves the folder alone.
  path_.clear();
}

}  // namespace installer
