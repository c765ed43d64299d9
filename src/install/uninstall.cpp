#include "install/uninstall.h"

#include "install/app_distribution.h"
#include "install/delete_later.h"
#include "install/install_service.h"
#include "install/install_util.h"
#include "install/installed_files.h"
#include "install/installer_state.h"
#include "install/result.h"
#include "install/setup_notifier.h"
#include "install/setup_util.h"
#include "install/shell_util.h"
#include "install/shortcuts.h"
#include "platform/base/command_line.h"
#include "platform/base/log.h"
#include "platform/files/empty_folders.h"
#include "platform/files/files.h"
#include "platform/files/path.h"
#include "platform/system/autostart.h"

namespace installer {
namespace {

using platform::JoinPath;
using Root = platform::RegistryRoot;

// Only what starts this program, or bears the names of this copy.
void RemoveFileAssociations(Root root, const std::string& suffix, const std::string& program) {
  const std::string classes = "Software\\Classes\\", clients = "Software\\Clients\\Mail",
                    command = "\\shell\\open\\command";
  const std::string id = ShellUtil::GetProgId(suffix), name = AppDistribution::GetVisibleName() + suffix;
  const std::string file = platform::NameOf(program);
  const InstallUtil::ProgramCompare starts_it(program);
  const auto is = [](const std::string& text) { return [text](const std::string& value) { return value == text; }; };

  for (const std::string& key : {classes + id, classes + AppDistribution::GetModelIdBase() + suffix}) {
    InstallUtil::DeleteKeyTree(root, key);
  }
  const auto registered = platform::Registry::GetInstance()->GetSubkeys(root, clients);
  for (const std::string& client : registered.value_or(std::vector<std::string>())) {
    const std::string key = clients + "\\" + client;
    if (InstallUtil::DeleteKeyWhen(root, key, key + command, "", starts_it) != InstallUtil::kDeleted) continue;
    for (const Root any : {Root::kCurrentUser, Root::kLocalMachine}) {
      InstallUtil::DeleteValueWhen(any, clients, "", is(client));
    }
  }
  InstallUtil::DeleteValue(root, "Software\\RegisteredApplications", name);
  InstallUtil::DeleteKeyTree(root, classes + "Applications\\" + file);
  InstallUtil::DeleteKeyTree(root, "Software\\Microsoft\\Windows\\CurrentVersion\\App Paths\\" + file);
  for (const std::string type : ShellUtil::kFileExtensions) {
    InstallUtil::DeleteKeyTree(root, classes + type + "\\OpenWithList\\" + file);
    InstallUtil::DeleteValue(root, classes + type + "\\OpenWithProgids", id);
    InstallUtil::DeleteValueWhen(root, classes + type, "", is(id));
    InstallUtil::DeleteValueWhen(root, "Software\\Microsoft\\Windows\\CurrentVersion\\Explorer\\FileExts\\" + type,
                                 "Progid", is(id));
  }
  InstallUtil::DeleteValueWhen(root, clients, "", is(name));
  for (const std::string protocol : ShellUtil::kProtocols) {
    InstallUtil::DeleteKeyWhen(root, classes + protocol, classes + protocol + command, "", starts_it);
  }
}

void LeaveDesktop(const InstallerState& state) {
  const std::string program = state.launcher(), suffix = ShellUtil::FindInstallSuffix(program);
  for (const std::string& name : {AppDistribution::GetVisibleName(), std::string("Quorvane")}) {
    if (!platform::RemoveAutostart(name)) LOG(ERROR) << "UnRegisterAutoRunOnStartup fails.";
  }
  for (const ShortcutLocation location : {kDesktop, kQuickLaunch, kStartMenu, kStartMenuFolder, kTaskbar, kSendTo}) {
    if (!DeleteShortcuts(location, program)) {
      LOG(WARNING) << "Failed to delete shortcuts in ShortcutLocation:" << location;
    }
  }
  for (const std::string& one : std::set<std::string>{suffix, "", ShellUtil::ComputeUserNameSuffix()}) {
    RemoveFileAssociations(Root::kCurrentUser, one, program);
  }
  RemoveFileAssociations(Root::kLocalMachine, suffix, program);
}

// Files of the user in there are his, and no failure.
bool DeleteFiles(const InstallerState& state) {
  const std::string& target = state.target_path();
  if (!platform::IsFolder(target)) return true;
  bool done = true;
  for (const platform::FileInfo& entry : platform::ListFolder(target)) {
    const std::string path = state.PathOf(entry.name);
    const bool launcher = entry.name == AppDistribution::GetProgramFileName() || entry.name == kNewLauncher ||
                          entry.name == kOldLauncher || entry.name.starts_with(".copy-");
    const bool version = entry.folder && !entry.link && Version::Parse(entry.name).has_value();
    if (!launcher && !version) continue;
    VLOG(1) << "Deleting install path " << path;
    if (version ? DeleteInstalledFiles(path) : platform::DeletePath(path, false)) continue;
    LOG(ERROR) << "Failed to delete path: " << path;
    done = false;
  }
  return done;
}

}  // namespace

int UninstallProducts(const InstallerState& state, const platform::CommandLine& line, bool delete_data) {
  SetupNotifier::GetInstance()->NotifyProgress(80);
  // Once more for the data alone: all else has gone.
  if (InstallService::GetInstance()->status() == kUninstalledButData) {
    return !delete_data || DeleteUserData() ? kUninstalled : kUninstalledButData;
  }
  if (!state.installed().version && !line.Has("force-uninstall")) {
    LOG(ERROR) << AppDistribution::GetVisibleName() << " not found for uninstall.";
    platform::Registry::GetInstance()->DeleteIfEmpty();  // the last that an earlier run had to do
    return kNotInstalled;
  }
  const std::string first =
      InstallUtil::ReadText(Root::kLocalMachine, AppDistribution::GetClientsKey(), kFirstFolderValue);
  KillClientProcesses();
  LeaveDesktop(state);
  const bool deleted = DeleteFiles(state);
  ShellUtil::NotifyAssociationsChanged();  // also when the registry could not be changed on a full disk
  if (!deleted) return kUninstallFailed;
  SetupNotifier::GetInstance()->NotifyProgress(90);
  const bool data_done = !delete_data || DeleteUserData();
  const std::string& target = state.target_path();
  SelfCleaningTempDir::DeleteLeftovers(platform::FolderOf(target), "Temp");
  platform::DeleteEmptyFolders(target, !first.empty() && platform::IsInside(target, first) ? first : target);
  DeleteAfterRebootHelper::DropPendingDeletions(platform::FolderOf(target));
  for (const std::string& key : {AppDistribution::GetUninstallKey(), AppDistribution::GetProductKey()}) {
    InstallUtil::DeleteKeyTree(Root::kLocalMachine, key);
  }
  platform::Registry::GetInstance()->DeleteIfEmpty();
  return data_done ? kUninstalled : kUninstalledButData;
}

}  // namespace installer
