#pragma once

#include <string>

namespace platform {

// For many files at once. A second name for the same file where the disk allows it, else a copy; nothing may be at
// `to`. It is safe once SyncDisk, which writes everything that belongs to the disk of this path, has answered true.
bool LinkOrCopyFile(const std::string& from, const std::string& to);
bool SyncDisk(const std::string& path);

// False: ListFolder leaves out some or all of what is directly in this folder.
bool CanListFolder(const std::string& path);

}  // namespace platform
