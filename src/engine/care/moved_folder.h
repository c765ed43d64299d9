#pragma once

// Moving the data is a start of its own (ui/maintenance/). MovedFolder first has every file in both places, as a second
// name where the disk is the same; then one write says which place counts; then the old one goes. relocation.ini names
// both as long as there are two, and the next start removes the one that does not count.

#include <cstdint>
#include <functional>
#include <string>
#include <vector>

#include "platform/files/files.h"

namespace qx {

// Files of the client on their way to another folder. First they are in both places, then somebody writes down that the
// new one counts, then they go from the old one; so there is no moment at which a mail is in neither. No database among
// them may be open. Everything blocks.
class MovedFolder {
 public:
  using Files = std::vector<platform::FileInfo>;  // relative names, folders before what they hold
  MovedFolder(std::string from, std::string to, Files files);

  // Refuses to mix them with files that lie there. go_on hears how many bytes are there, and stops it with false.
  // False: nothing of it is left at the new place.
  bool Copy(const std::function<bool(int64_t bytes)>& go_on);
  void DeleteOld();  // the new place counts, and that is on the disk
  void RollBack();   // the old place counts

 private:
  bool IsFree() const;
  bool CopyFiles(const std::function<bool(int64_t bytes)>& go_on);
  bool IsWhole() const;

  const std::string from_, to_;
  const Files files_;
  bool made_target_ = false;
};

int64_t SumSizes(const MovedFolder::Files& files);

// After a move that ended with its process: removes the place that does not count. in_use: the folders of the client's
// data and of all its accounts.
void SettleBrokenMove(const std::vector<std::string>& in_use);

}  // namespace qx
