/*
 * Chooses a place with enough free space: the wanted folder if its disk has room, else the fixed
 * disk with the most.
 */
#include "shared/disk_util.h"

#include "platform/base/log.h"
#include "platform/files/files.h"
#include "platform/files/path.h"
#include "platform/files/volumes.h"

namespace shared {
namespace {

constexpr int64_t kMegabyte = 1 << 20;

}  // namespace

// Climbs from parent to parent; it stops at "/" or an empty path even if nothing exists.
std::string FindExistingFolder(std::string folder) {
  while (!folder.empty() && folder != "/" && !platform::PathExists(folder)) folder = platform::FolderOf(folder);
  return folder;
}

std::string FindPathWithFreeSpace(const std::string& folder, int64_t required_mb) {
  // The folder may not exist yet, so the space is measured at its nearest existing parent, though
  // `folder` itself is returned.
  const std::string existing = FindExistingFolder(folder);
  const int64_t free_mb = platform::FreeBytes(existing) / kMegabyte;
  if (free_mb >= required_mb) return folder;
  LOG(INFO) << "current path free space in mb is: " << free_mb << "mb in " << folder;
  platform::Volume best;
  for (const platform::Volume& volume : platform::ListVolumes()) {
    if (volume.kind == platform::Volume::kFixed && volume.free_bytes > best.free_bytes) best = volume;
  }
  // Only the roomiest disk is tried.
  const bool serves = best.free_bytes / kMegabyte > required_mb && platform::CanCreateIn(best.mount_point);
  return serves ? best.mount_point : "";
}

}  // namespace shared
