#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "platform/files/volumes.h"

namespace storage {

// A disk on which accounts could have their folders.
struct DataDrive {
  std::string root;  // the folder for them, which need not exist
  int64_t free_bytes = 0;
};

// Fixed disks with that much room whose top folder the user may write to, but for the one with the device `system`.
std::vector<DataDrive> ListDataDrives(const std::vector<platform::Volume>& volumes, uint64_t system,
                                      int64_t least_bytes);

// Prepares and answers the best root: one of `drives` with plenty of room before the system's disk, which holds the
// user's own data. "": none can be used.
std::string ChooseDataDrive(std::vector<DataDrive> drives, const DataDrive& system, int64_t least_bytes);

// Creates the folder, with a note for file managers that it belongs to the client. False: not possible there, or its
// disk cannot keep files from other users.
bool CreateDataPathDir(const std::string& folder);

}  // namespace storage
