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
  return platform::JoinPath(path_, platform::NameOf(original));
}

bool BackupFolder::Holds(const std::string& original) const {
  return !path_.empty() && platform::GetFileInfo(PathFor(original)).has_value();
}

void BackupFolder::Keep() {
  const std::string parent = platform::FolderOf(platform::FolderOf(path_));
  const std::string place = platform::JoinPath(parent, platform::NameOf(path_));
  LOG(ERROR) << "What could not be put back is in " << (platform::MovePath(path_, place) ? place : path_);
  path_.clear();
}

}  // namespace installer
