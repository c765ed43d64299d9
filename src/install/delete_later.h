#pragma once

#include <string>
#include <utility>
#include <vector>

namespace installer {

// What cannot go yet is listed in the registry and goes when setup or the client starts again: only what lies in the
// installation or in a temporary folder of ours, and no version that is still in use.
namespace DeleteAfterRebootHelper {

bool ScheduleForDeletion(const std::string& path);                      // a file or a whole folder
bool DropPendingDeletions(const std::string& folder);                   // something new is about to lie there
std::vector<std::pair<std::string, std::string>> ReadPendingRenames();  // to "": deleted
void DeletePending();
void DeletePendingUnlessInstalling();  // in the client

}  // namespace DeleteAfterRebootHelper

// A folder that goes with this object, and with it those above that had to be made for it.
class SelfCleaningTempDir {
 public:
  SelfCleaningTempDir() = default;
  ~SelfCleaningTempDir();
  SelfCleaningTempDir(const SelfCleaningTempDir&) = delete;

  bool Initialize(const std::string& parent, const std::string& name);  // once; one that is the user's gets company
  static bool DeleteLeftover(const std::string& path);                  // of a run that was ended. False: not ours
  bool Delete();
  const std::string& path() const { return temp_dir_; }

 private:
  std::string base_to_delete_, temp_dir_;
};

}  // namespace installer
