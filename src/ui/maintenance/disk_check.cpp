/*
 * Looks for a disk with too little room under the account folders and, if there is one, shows the
 * relocation box. CheckDiskEnough has the folders collected on the database thread,
 * DidGetAccountPath passes them with the threshold to a worker, and WarnOfDisk receives the
 * result. Folders and threshold travel as copies, so the worker needs no storage object.
 */
#include "ui/maintenance/disk_check.h"

#include <array>
#include <charconv>
#include <map>

#include "platform/base/command_line.h"
#include "platform/base/log.h"
#include "platform/base/worker_pool.h"
#include "shared/text.h"
#include "shared/thread_manager.h"
#include "storage/app/main_storage.h"
#include "storage/mail/account_storage.h"
#include "ui/base/main_window_base.h"
#include "ui/maintenance/relocation_box.h"

namespace ui {
namespace {

constexpr int64_t kMiB = 1 << 20, kGiB = 1 << 30;

std::vector<std::string> GetAccountFolders() {
  std::vector<std::string> folders;
  for (const storage::AccountStorage* account : storage::MainStorage::GetInstance()->GetInitializedAccountStorages()) {
    folders.push_back(account->folder());
  }
  return folders;
}

void WarnOfDisk(const std::optional<platform::Volume>& disk) {
  MainWindowBase* window = GetMainWindow();
  // The main window is looked up when the result arrives, as it can be missing by then.
  if (!disk || !window) return;
  LOG(WARNING) << "Strained disk found: " << disk->mount_point << ", free amount " << disk->free_bytes;
  ShowRelocationBox(window->GetHandle(), RelocationBox::kUsage);
}

// A disk on the network may take long to answer.
void DidGetAccountPath(const std::vector<std::string>& folders) {
  if (folders.empty()) {
    LOG(INFO) << "DidGetAccountPath: no accounts.";
    return;
  }
  const int64_t threshold = GetRelocationThreshold(kLevelUsage);
  platform::WorkerPool::PostForResult([folders, threshold] { return FindStrainedDisk(folders, threshold); },
                                      WarnOfDisk);
}

}  // namespace

int64_t GetRelocationThreshold(RelocationLevel level) {
  // In the order of the enum: 2 GiB for usage, 1 GiB for strained, 100 MiB for scarce and 500 MiB
  // for another account.
  constexpr std::array<int64_t, kLevelCount> kDefaults = {2 * kGiB, kGiB, 100 * kMiB, 500 * kMiB};
  const std::string given = platform::CommandLine::ForProcess().Value("relocation-size");
  if (given.empty()) return kDefaults[level];
  std::vector<std::string_view> sizes = shared::SplitAndTrim(given, ',');
  // Empty parts do not count, so "4,2,1,1," still gives four sizes. Any other number of sizes
  // discards the whole option.
  std::erase(sizes, "");
  if (sizes.size() != kLevelCount) {
    LOG(ERROR) << "Command wrong: " << given;
    return kDefaults[level];
  }
  int32_t gib = 0;
  const char* const end = std::from_chars(sizes[level].begin(), sizes[level].end(), gib).ptr;
  // The whole part has to be a number: "3" gives 3 GiB, while "2.5" stops at the point and falls
  // back to the default. A number too large for 32 bits leaves `gib` at 0 and falls back too.
  return end == sizes[level].end() && gib > 0 ? gib * kGiB : kDefaults[level];
}

std::optional<platform::Volume> FindStrainedDisk(const std::vector<std::string>& folders, int64_t threshold,
                                                 const VolumeFinder& find) {
  std::map<std::string, platform::Volume> disks;
  for (const std::string& folder : folders) {
    // Folders on the same mount point share one entry, so each disk is judged once.
    if (const auto disk = find(folder)) disks.emplace(disk->mount_point, *disk);
  }
  if (disks.empty()) LOG(ERROR) << "Fail to get disk.";
  for (const auto& [mount_point, disk] : disks) {
    // A disk with exactly the threshold free still passes.
    if (disk.free_bytes < threshold) return disk;
  }
  return std::nullopt;
}

void CheckDiskEnough() {
  shared::PostTaskForResult(shared::QX_DB, GetAccountFolders, DidGetAccountPath);
}

}  // namespace ui
