#include "storage/account/data_root.h"

#include "platform/base/log.h"
#include "platform/files/files.h"
#include "platform/files/path.h"

namespace storage {
namespace {

constexpr int64_t kPlentyOfRoom = int64_t{5} << 30;

constexpr char kFolderNote[] =
    "[Desktop Entry]\nType=Directory\nIcon=quorvane\n"
    "Comment=Quorvane's data folder, NO remove! Quorvane数据目录，请勿删除！\n";

// Disks of other systems give all files the same rights.
bool KeepsFilesPrivate(const std::string& folder) {
  const std::string probe = platform::CreateTemporaryFolder(folder, ".probe");
  if (probe.empty()) return false;
  const auto info = platform::GetFileInfo(probe);
  platform::DeletePath(probe, true);
  return info && (info->mode & 077) == 0;
}

}  // namespace

std::vector<DataDrive> ListDataDrives(const std::vector<platform::Volume>& volumes, uint64_t system,
                                      int64_t least_bytes) {
  std::vector<DataDrive> drives;
  for (const platform::Volume& volume : volumes) {
    if (volume.device == system) continue;
    if (volume.kind != platform::Volume::kFixed) {
      VLOG(1) << "Not fixed driver: " << volume.mount_point;
    } else if (!volume.writable || !platform::CanCreateIn(volume.mount_point)) {
      VLOG(1) << "Forbidden add directory: " << volume.mount_point;
    } else if (volume.free_bytes < least_bytes) {
      LOG(INFO) << "Disk: " << volume.mount_point << ", free amount less than " << least_bytes;
    } else {
      drives.push_back({platform::JoinPath(volume.mount_point, "QuorvaneData"), volume.free_bytes});
    }
  }
  return drives;
}

std::string ChooseDataDrive(std::vector<DataDrive> drives, const DataDrive& system, int64_t least_bytes) {
  const auto has_plenty = [](const DataDrive& drive) { return drive.free_bytes >= kPlentyOfRoom; };
  const auto small = std::stable_partition(drives.begin(), drives.end(), has_plenty);
  std::vector<DataDrive> small_drives(small, drives.end());
  drives.erase(small, drives.end());
  if (system.free_bytes > least_bytes) small_drives.push_back(system);

  for (std::vector<DataDrive>* list : {&drives, &small_drives}) {
    std::ranges::stable_sort(*list, std::greater(), &DataDrive::free_bytes);
    for (const DataDrive& drive : *list) {
      if (CreateDataPathDir(drive.root)) return drive.root;
    }
  }
  LOG(WARNING) << "Opps, all disk missed. Use system disk.";
  if (CreateDataPathDir(system.root)) return system.root;
  LOG(ERROR) << "It's too bad. Disk is " << system.root;
  return {};
}

bool CreateDataPathDir(const std::string& folder) {
  const bool existed = platform::PathExists(folder);
  if (!platform::CreateFolder(folder)) {
    LOG(ERROR) << "CreateDataPathDir: Path is " << folder;
    return false;
  }
  if (!KeepsFilesPrivate(folder)) {
    LOG(WARNING) << "Forbidden add directory: " << folder;
    if (!existed) platform::DeletePath(folder, false);
    return false;
  }
  const std::string note = platform::JoinPath(folder, ".directory");
  if (!platform::PathExists(note)) platform::WriteFile(note, kFolderNote);
  return true;
}

}  // namespace storage
