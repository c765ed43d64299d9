#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

namespace platform {

struct Volume {
  enum Kind { kFixed, kRemovable, kNetwork, kMemory } kind = kFixed;
  std::string mount_point;
  uint64_t device = 0;  // FileInfo::device of everything on it
  int64_t free_bytes = 0, total_bytes = 0;
  bool writable = false, holds_system = false;
};

std::vector<Volume> ListVolumes();  // one for each device, the shortest mount point; no pseudo file systems
std::optional<Volume> GetVolumeOf(const std::string& path);
bool IsMountPoint(const std::string& folder);

}  // namespace platform
