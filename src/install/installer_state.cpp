#include "install/installer_state.h"

#include "install/app_distribution.h"
#include "install/install_util.h"
#include "install/installed_files.h"
#include "install/master_preferences.h"
#include "install/result.h"
#include "install/setup_util.h"
#include "install/work_item.h"
#include "platform/base/log.h"
#include "platform/files/file_lock.h"
#include "platform/files/files.h"
#include "platform/files/path.h"
#include "platform/system/process.h"
#include "shared/paths.h"

namespace installer {
namespace {

using platform::JoinPath;
constexpr platform::RegistryRoot kRoot = platform::RegistryRoot::kLocalMachine;

}  // namespace

std::optional<Version> GetProgramVersion(const std::string& program) {
  return Version::Parse(platform::GetProgramVersion(program));
}

InstalledState ReadInstalledVersion() {
  const auto read = [](const char* name) {
    return InstallUtil::ReadText(kRoot, AppDistribution::GetClientsKey(), name);
  };
  return {read("AppPath"), Version::Parse(read("version")), Version::Parse(read("old_version"))};
}

std::string GetProductInstallPath() {
  const std::string programs = InstallUtil::GetProgramFilesFolder();
  return programs.empty() ? "" : GetProductInstallPathUnder(JoinPath(programs, AppDistribution::GetMakerShortName()));
}

std::string GetProductInstallPathUnder(const std::string& base) {
  return JoinPath(JoinPath(base, AppDistribution::GetInstallFolder()), "Application");
}

InstallerState::InstallerState(const MasterPreferences& preferences, bool uninstall)
    : installed_(ReadInstalledVersion()) {
  const std::string chosen = preferences.GetString("product_dir");
  if (!uninstall && chosen.starts_with('/')) {
    target_path_ = GetProductInstallPathUnder(platform::CleanPath(chosen));
  } else if (!uninstall && !chosen.empty()) {
    LOG(ERROR) << "\"product_dir\" must begin with /: " << chosen;
  } else {
    target_path_ = installed_.app_path.empty() ? GetProductInstallPath() : installed_.app_path;
  }
  VLOG(1) << (uninstall ? "Uninstall" : "Install") << " distribution: " << AppDistribution::GetVisibleName() << " in "
          << target_path_;
}

std::string InstallerState::PathOf(std::string_view name) const {
  return JoinPath(target_path_, name);
}

std::string InstallerState::launcher() const {
  return PathOf(AppDistribution::GetProgramFileName());
}

std::optional<Version> InstallerState::InstalledVersion() const {
  return installed_.old_version && platform::PathExists(PathOf(kNewLauncher)) ? installed_.old_version
                                                                              : installed_.version;
}

std::string InstallerState::SetupFolder(const Version& version) const {
  return JoinPath(PathOf(version.ToString()), "Installer");
}

void InstallerState::DeleteOldVersionDirectory(const Version& added, const std::optional<Version>& existing) const {
  std::vector<std::optional<Version>> kept = {added, existing};
  for (const std::string& launcher : {launcher(), PathOf(kNewLauncher), PathOf(kOldLauncher)}) {
    if (platform::PathExists(launcher)) kept.push_back(GetProgramVersion(launcher));
  }
  for (const platform::FileInfo& entry : platform::ListFolder(target_path_)) {
    const auto version = Version::Parse(entry.name);
    if (!entry.folder || entry.link || !version || std::ranges::count(kept, version) > 0) continue;
    const std::string folder = PathOf(entry.name);
    LOG(INFO) << "Deleting old version directory: " << folder;
    if (!DeleteInstalledFiles(folder)) LOG(ERROR) << "Failed to delete old version directory: " << folder;
  }
}

void InstallerState::StoreInstallerResult(int result, MessageId message) const {
  const std::string key = AppDistribution::GetClientStateKey();
  WorkItemList list;
  list.AddWorkItem(WorkItem::CreateCreateRegKey(kRoot, key));
  list.AddWorkItem(
      WorkItem::CreateSetRegValue(kRoot, key, "InstallerResult", uint32_t{ResultToExitCode(result) == 0 ? 0U : 1U}));
  list.AddWorkItem(WorkItem::CreateSetRegValue(kRoot, key, "InstallerError", static_cast<uint32_t>(result)));
  if (message != kNoMessage) {
    list.AddWorkItem(WorkItem::CreateSetRegValue(kRoot, key, "InstallerResultUIString", LoadLocalizedText(message)));
  } else {
    list.AddWorkItem(WorkItem::CreateDeleteRegValue(kRoot, key, "InstallerResultUIString"));
  }
  if (!list.Do()) LOG(ERROR) << "Failed to record installer error information in registry.";
}

void DeleteWebDirAndStartupFile() {
  const std::string web = shared::GetPath(shared::paths::DIR_WEB), stamp = shared::GetPath(shared::paths::FILE_STARTUP);
  if (platform::PathExists(stamp) && !platform::DeletePath(stamp, false)) LOG(ERROR) << "Delete startup file failed.";
  if (!platform::PathExists(web)) return;
  // A client that runs, from wherever, uses the folder. Without the stamp it goes at the next start.
  platform::FileLock data;
  const std::string lock = JoinPath(shared::GetPath(shared::paths::DIR_DATA), "lock");
  if (FindClientProcess() || data.Take(lock) == platform::FileLock::kHeldByOther) return;
  if (!platform::DeletePath(web, true)) LOG(ERROR) << "Delete web dir failed.";
}

}  // namespace installer
