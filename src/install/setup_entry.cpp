#include "install/setup_entry.h"

#include <filesystem>

#include "install/delete_later.h"
#include "install/install.h"
#include "install/install_service.h"
#include "install/installer_state.h"
#include "install/master_preferences.h"
#include "install/setup_notifier.h"
#include "install/setup_util.h"
#include "install/shell_util.h"
#include "install/uninstall.h"
#include "platform/base/command_line.h"
#include "platform/base/log.h"
#include "platform/base/time.h"
#include "platform/files/file.h"
#include "platform/files/files.h"
#include "platform/files/known_folders.h"
#include "platform/files/path.h"
#include "platform/system/desktop_user.h"
#include "platform/system/instance_channel.h"
#include "platform/system/process.h"
#include "shared/disk_util.h"
#include "shared/paths.h"
#include "shared/profile.h"

namespace installer {
namespace {

using platform::CommandLine;

// Of a long log the end is kept.
void TrimLogFile(const std::string& path) {
  constexpr int64_t kLargest = 1 << 20, kKept = 1 << 19;
  const auto info = platform::GetFileInfo(path);
  if (!info || info->size <= kLargest) return;
  std::string end(kKept, '\0');
  platform::File log;
  const bool read = log.Open(path, platform::File::kRead) && log.ReadAt(info->size - kKept, end.data(), kKept) == kKept;
  if (!read || !platform::WriteFile(path, end)) platform::DeletePath(path, false);
}

// In the user's own folder for what runs: nobody else can have put a link there.
void InitLogging(const MasterPreferences& preferences) {
  if (preferences.GetBool("disable_logging").value_or(false)) {
    return platform::StartLog({.least = platform::LogLevel::kFatal});
  }
  platform::LogOptions options = {.file = preferences.GetString("log_file"), .least = platform::LogLevel::kError};
  if (options.file.empty()) {
    const std::string folder = platform::GetKnownFolder(platform::KnownFolder::kRuntime);
    if (!folder.empty()) options.file = platform::JoinPath(folder, "quorvane_installer.log");
  }
  if (preferences.GetBool("verbose_logging").value_or(false)) {
    options.least = platform::LogLevel::kInfo;
    options.verbose = 1;
  }
  if (!options.file.empty()) TrimLogFile(options.file);
  platform::StartLog(options);
}

bool MayWrite(const std::string& target) {
  return platform::CanCreateIn(shared::FindExistingFolder(target));
}

// The system asks the user, then the same program runs once more and makes the folder. Its exit code.
int RunElevated(const CommandLine& line) {
  std::vector<std::string> command = {"/usr/bin/env"};
  for (const char* name : {"DISPLAY", "XAUTHORITY", "WAYLAND_DISPLAY", "LANG", "LANGUAGE", "XDG_DATA_HOME",
                           "XDG_CONFIG_HOME", "XDG_CURRENT_DESKTOP", "QT_QPA_PLATFORM"}) {
    if (const char* value = getenv(name)) command.push_back(std::string(name) + "=" + value);
  }
  CommandLine elevated = line;
  // It begins in another folder.
  for (const char* name : {"install-archive", "uncompressed-archive", "installerdata", "log-file"}) {
    const std::string path = line.Value(name);
    std::error_code error;
    if (!path.empty()) elevated.Append(name, std::filesystem::absolute(path, error).string());
  }
  elevated.Append("run-as-admin");
  if (!line.Has("system-level")) elevated.Append("system-level");
  command.push_back(platform::GetProgramFile());
  command.insert(command.end(), elevated.words().begin(), elevated.words().end());
  const int result = platform::RunProcess(command, {.as_root = true}).value_or(kNoOutcome);
  if (result != kClientNotStarted) return result;
  if (!LaunchClientAfterInstall()) LOG(ERROR) << "failed to open quorvane (normal launch)";
  return 0;
}

// None: the installed client is older, or there is none.
std::optional<int> HandOver(const CommandLine& line) {
  const std::optional<Version> installed = ReadInstalledVersion().version;
  const std::optional<Version> own = GetProgramVersion(platform::GetProgramFile());
  if (line.Has("uninstall") || !line.Has("migration-path") || !installed || !own || *installed < *own) return {};
  return LaunchClientAfterInstall() ? 0 : kHandOverFailed;
}

// What the client asks for when it may not write the registry itself.
int RegisterClient(const CommandLine& line) {
  const std::string program = line.Value("register-chrome-browser");
  return platform::HasProgram(program) && ShellUtil::RegisterMailClient(program) ? 0 : kInstallFailed;
}

// Another setup shows its window. One without a window, and a client that tidies up, may soon be done.
bool BecomeOnlyInstaller() {
  constexpr int64_t kPatienceMs = 3000, kPauseMs = 100;
  for (const int64_t end = platform::TicksMs() + kPatienceMs; !AcquireInstallerMutex();) {
    const bool shown = platform::InstanceChannel::Send(kSetupWindowChannel, "show").has_value();
    if (shown || platform::TicksMs() > end) {
      LOG(INFO) << "Singleton is running...";
      return false;
    }
    std::this_thread::sleep_for(std::chrono::milliseconds(kPauseMs));
  }
  return true;
}

int RunWithRights(const CommandLine& line, const std::function<bool(bool install)>& show_ui) {
  if (!BecomeOnlyInstaller()) return kOtherInstallerRuns;
  DeleteAfterRebootHelper::DeletePending();
  InstallService* const service = InstallService::GetInstance();
  const bool uninstall = line.Has("uninstall");
  if (!line.Has("silent-install") || uninstall) {
    if (show_ui(!uninstall) && service->status() != kNewerVersionStays) service->set_status(kWindowClosed);
  } else if (service->install_type() == InstallService::kEqual) {
    LOG(INFO) << "equal silent install is not permitted. quit.";
    service->set_status(kSameVersionRefused);
  } else {
    RunSetup(false);
  }
  platform::Registry::GetInstance()->DeleteIfEmpty();  // who has only looked leaves nothing
  const int code = ResultToExitCode(service->status());
  LOG(INFO) << "Installation complete, returning: " << code;
  if (code != 0 || service->launch_handled() || !line.Has("run-as-admin")) return code;
  LOG(INFO) << "Installation succeed but failed to launch quorvane";
  return kClientNotStarted;
}

}  // namespace

int RunSetupEntry(const std::function<bool(bool install)>& show_ui) {
  const CommandLine& line = CommandLine::ForProcess();
  const MasterPreferences& preferences = *MasterPreferences::ForThisProcess();
  const bool elevated = line.Has("run-as-admin");
  if (elevated) {
    platform::MakeFolderAndBecomeUser(
        platform::CleanPath(platform::FolderOf(GetProductInstallPathUnder(preferences.GetString("product_dir")))));
  }
  if (platform::FindDesktopUser()) {  // still root: it would write into another home
    LOG(ERROR) << "Start setup as yourself. It asks for more rights where it needs them.";
    return kNoRights;
  }
  InitLogging(preferences);
  shared::RegisterPathProvider(shared::ReadDataPathFromProfile());
  VLOG(1) << "Command Line: " << line.ToString();
  if (line.Has("register-chrome-browser")) return RegisterClient(line);
  if (const std::optional<int> handed_over = HandOver(line)) return *handed_over;
  const std::string target = InstallerState(preferences, line.Has("uninstall")).target_path();
  if (target.empty()) return kSystemCallFailed;
  if (MayWrite(target)) return RunWithRights(line, show_ui);
  return elevated ? kNoRights : RunElevated(line);
}

void RunSetup(bool uninstall) {
  const CommandLine& line = CommandLine::ForProcess();
  const MasterPreferences& preferences = *MasterPreferences::ForThisProcess();
  const InstallerState state(preferences, uninstall);
  SetupNotifier::GetInstance()->NotifyProgress(20);
  int result = kNoOutcome;
  if (uninstall) {
    const bool delete_data = line.Has("delete-profile") || preferences.GetBool("delete_user_data").value_or(false);
    result = UninstallProducts(state, line, delete_data);
  } else {
    result = InstallProducts(state, platform::GetProgramFile(), line, preferences);
  }
  InstallService::GetInstance()->set_status(result);
  SetupNotifier::GetInstance()->NotifyProgress(100);
  SetupNotifier::GetInstance()->NotifySetupFinish(result);
}

bool LaunchClientAfterInstall() {
  const bool started = LaunchClient();
  if (!started) LOG(ERROR) << "create normal process failed.";
  return started;
}

}  // namespace installer
