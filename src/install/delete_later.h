#pragma once

#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "platform/files/file_lock.h"

namespace installer {

// What cannot go yet is listed in the registry and goes when setup or the client starts again: only temporary folders
// of ours and versions of the installation, and none that is still in use.
namespace DeleteAfterRebootHelper {

using Renames = std::vector<std::pair<std::string, std::string>>;  // to "": deleted
std::optional<Renames> ReadPendingRenames();                       // none: they cannot be read
bool ScheduleForDeletion(const std::string& folder);
bool DropPendingDeletions(const std::string& folder);  // something new is about to lie there
void DeletePending();
void DeletePendingUnlessInstalling();  // in the client

}  // namespace DeleteAfterRebootHelper

// A folder that goes with this object, and with it those above that had to be made for it. It bears a mark: others of
// the same name are the user's.
class SelfCleaningTempDir {
 public:
  SelfCleaningTempDir() = default;
  ~SelfCleaningTempDir();
  SelfCleaningTempDir(const SelfCleaningTempDir&) = delete;

  bool Initialize(const std::string& parent, const std::string& name);  // once; the name is longer when it is taken
  // Of runs that were ended. The first_folder() of theirs, which they have left.
  static std::string DeleteLeftovers(const std::string& parent, const std::string& name);
  bool Delete();
  const std::string& path() const { return temp_dir_; }
  const std::string& first_folder() const { return first_folder_; }  // the topmost that had to be made; "" for none

 private:
  std::string first_folder_, temp_dir_;
  platform::FileLock lock_;
};

}  // namespace installer
