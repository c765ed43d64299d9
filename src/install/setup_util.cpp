#include "install/setup_util.h"

#include "install/app_distribution.h"
#include "install/install_util.h"
#include "install/installer_state.h"
#include "platform/base/command_line.h"
#include "platform/base/exit_manager.h"
#include "platform/base/log.h"
#include "platform/files/file_lock.h"
#include "platform/files/files.h"
#include "platform/files/known_folders.h"
#include "platform/files/path.h"
#include "platform/files/replace.h"
#include "platform/system/process.h"

namespace installer {
namespace {

using platform::JoinPath;

std::vector<int> ListClientProcesses() {
  const std::string folder = GetInstalledAppPath();
  if (folder.empty()) return {};
  // An update renames the launcher of a client that still runs.
  const std::string launchers[] = {JoinPath(folder, AppDistribution::GetProgramFileName()),
                                   JoinPath(folder, kOldLauncher)};
  std::vector<int> found;
  for (const platform::ProcessInfo& process : platform::ListProcesses()) {
    if (std::ranges::any_of(launchers, [&](const std::string& launcher) {
          return process.program == launcher ||
                 (!process.program.empty() && platform::IsSameFile(process.program, launcher));
        })) {
      found.push_back(process.id);
    }
  }
  return found;
}

// The folder of the session differs after "su" or in a container; that of the registry does not.
struct InstallerMutex {
  platform::FileLock session, registry;
  bool held = false;
};

}  // namespace

std::string GetInstalledAppPath() {
  return ReadInstalledVersion().app_path;
}

std::string GetInstalledClientPath() {
  const std::string folder = GetInstalledAppPath();
  return folder.empty() ? "" : JoinPath(folder, AppDistribution::GetProgramFileName());
}

std::string GetInstalledSetupPath() {
  const InstalledState installed = ReadInstalledVersion();
  if (installed.app_path.empty() || !installed.version) return {};
  return JoinPath(JoinPath(installed.app_path, installed.version->ToString()), "Installer/setup");
}

bool FindClientProcess() {
  return !ListClientProcesses().empty();
}

void KillClientProcesses() {
  constexpr int64_t kPatienceMs = 10'000;  // it saves what is being written
  for (const int process : ListClientProcesses()) {
    if (!platform::StopProcess(process, kPatienceMs)) LOG(ERROR) << "Process " << process << " does not end";
  }
}

bool SwapLauncherExecutable(const std::string& folder) {
  const std::string next = JoinPath(folder, kNewLauncher), old = JoinPath(folder, kOldLauncher);
  if (!platform::PathExists(next)) return false;
  platform::DeletePath(old, false);
  return platform::ReplacePath(next, JoinPath(folder, AppDistribution::GetProgramFileName()), old);
}

bool LaunchClient() {
  const std::string client = GetInstalledClientPath();
  if (client.empty()) return false;
  const platform::CommandLine& own = platform::CommandLine::ForProcess();
  platform::CommandLine line(client);
  line.Append("setup-first-run");
  if (own.Has("quorvane-wait-for-debugger")) {
    line.Append("wait-for-debugger");
    line.Append("verbose-logging");
    line.Append("v", "5");
  }
  for (const char* name : {"migration-reserve-space", "migration-path"}) {
    if (own.Has(name)) line.Append(name, own.Value(name));
  }
  std::vector<std::string> command = line.words();
  command.insert(command.begin(), client);
  return platform::StartProcess(command, {.as_desktop_user = true}) != 0;
}

bool SetChannel(const std::string& channel) {
  constexpr platform::RegistryRoot kRoot = platform::RegistryRoot::kLocalMachine;
  const std::string key = AppDistribution::GetProductKey();
  platform::Registry* const registry = platform::Registry::GetInstance();
  return registry->CreateKey(kRoot, key) != platform::Registry::kFailed &&
         registry->SetValue(kRoot, key, {.name = "channel", .data = channel});
}

bool AcquireInstallerMutex() {
  auto* const mutex = platform::Lazy<InstallerMutex>::Get();
  if (mutex->held) return true;
  const std::string file =
      JoinPath(platform::GetKnownFolder(platform::KnownFolder::kRuntime), "BrellinQuorvaneInstallerMutexName.lock");
  mutex->held = mutex->session.Take(file) != platform::FileLock::kHeldByOther &&
                mutex->registry.TakeFolder(platform::Registry::GetFolder()) != platform::FileLock::kHeldByOther;
  if (!mutex->held) mutex->session.Release();
  return mutex->held;
}

bool ReleaseInstallerMutex() {
  auto* const mutex = platform::Lazy<InstallerMutex>::Get();
  if (!mutex->held) return false;
  mutex->session.Release();
  mutex->registry.Release();
  mutex->held = false;
  return true;
}

}  // namespace installer
