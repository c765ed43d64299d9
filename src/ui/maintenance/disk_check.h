#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "platform/files/volumes.h"

// Warns before the disks that hold the accounts run full.
namespace ui {

// Less free room than this is too little for: using the client; a new place of the data, where it is tight, and where
// it cannot be; another account.
enum RelocationLevel { kLevelUsage, kLevelStrained, kLevelScarce, kLevelAddAccount, kLevelCount };
// Bytes. --relocation-size=a,b,c,d gives all four in GiB; one that is no number above 0 keeps its default.
int64_t GetRelocationThreshold(RelocationLevel level);

using VolumeFinder = std::function<std::optional<platform::Volume>(const std::string& path)>;
// Of the disks of these folders, by mount point, the first with less room. One that cannot be asked is not. Blocks.
std::optional<platform::Volume> FindStrainedDisk(const std::vector<std::string>& folders, int64_t threshold,
                                                 const VolumeFinder& find = platform::GetVolumeOf);

// Tells the user above the main window, when there is such a disk. UI thread.
void CheckDiskEnough();

}  // namespace ui
