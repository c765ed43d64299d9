/*
 * Deals with the desktop around the client: other programs, links, files, network adapters, the
 * autostart entry and the client's own restart. The platform layer does the system work; the code
 * here decides what it is given and what follows a failure. Links are opened on the worker pool
 * and a failure is reported on the main thread, while the other calls work on the caller's thread.
 * Autostart and restart both ask GetLauncherFile, so that they start the same file.
 */
#include "shared/win.h"

#include <algorithm>
#include <atomic>

#include "platform/base/command_line.h"
#include "platform/base/ids.h"
#include "platform/base/log.h"
#include "platform/base/worker_pool.h"
#include "platform/crypto/crypto.h"
#include "platform/files/files.h"
#include "platform/files/known_folders.h"
#include "platform/files/path.h"
#include "platform/sockets/adapters.h"
#include "platform/system/autostart.h"
#include "platform/system/instance_channel.h"
#include "platform/system/process.h"
#include "platform/system/registry.h"
#include "platform/system/shell.h"
#include "platform/system/system_info.h"
#include "shared/file_util.h"
#include "shared/thread_manager.h"

namespace shared {
namespace {

// Looking up, adding and removing must use the same name; with another one, entries already
// written would no longer be found.
constexpr char kAutoRunName[] = "BrellinQuorvane";

std::string ProgramKey(std::string_view name) {
  std::string key(name);
  // Lower case comes before the cut, so that ".EXE" goes too: "Outlook.EXE" becomes "outlook".
  // Only ASCII letters change.
  for (char& c : key) c = c >= 'A' && c <= 'Z' ? c + 32 : c;
  if (key.ends_with(".exe")) key.resize(key.size() - 4);
  return key;
}

// The one that starts next: an update may have put this one aside.
std::string GetLauncherFile() {
  const std::string file = platform::GetProgramFile(), next = platform::JoinPath(platform::FolderOf(file), "quorvane");
  // Both conditions are needed: with no "quorvane" beside it, the file put aside is still the one
  // that can be started.
  return platform::NameOf(file) == "old_quorvane" && platform::PathExists(next) ? next : file;
}

std::function<void()>& GetLinkFailureCallback() {
  static auto* const callback = new std::function<void()>;
  return *callback;
}

}  // namespace

bool IsProcessRunning(std::string_view name) {
  const std::string wanted = ProgramKey(name);
  return std::ranges::any_of(platform::ListProcesses(), [&](const platform::ProcessInfo& process) {
    // The reported name and the file name of the program may differ; either one is enough.
    return ProgramKey(process.name) == wanted || ProgramKey(platform::NameOf(process.program)) == wanted;
  });
}

bool IsZephyrineRunning() {
  return IsProcessRunning("zephyrine.exe");
}

bool IsVirodedRunning() {
  return IsProcessRunning("viroded.exe");
}

bool IsOutlookRunning() {
  return IsProcessRunning("outlook.exe");
}

bool IsVirodedRegistered() {
  // Only the presence of the value counts, not what it says.
  return platform::Registry::GetInstance()
      ->GetValue(platform::RegistryRoot::kLocalMachine, "Software\\RegisteredApplications", "viroded")
      .has_value();
}

namespace win {

std::string GetOSVersionString() {
  const platform::OsVersion version = platform::GetOsVersion();
  return std::to_string(version.major) + "." + std::to_string(version.minor) + "." + std::to_string(version.build);
}

void SetLinkFailureCallback(std::function<void()> callback) {
  GetLinkFailureCallback() = std::move(callback);
}

void SafeOpenUrlOnWokerPool(const std::string& url) {
  if (url.empty()) return;
  // The callback is copied here, on the calling thread, so the worker does not touch the shared
  // one. Setting another later does not change links already posted.
  platform::WorkerPool::Post([url, failed = GetLinkFailureCallback()] {
    if (!platform::OpenUrl(url) && failed) PostTaskToMain(failed);
  });
}

bool ShellOpenFile(const std::string& path) {
  // The execute bit alone says nothing on foreign file systems: OpenDocument looks at what the file is.
  if (!HasDangerousName(path) && platform::OpenDocument(path)) return true;
  // Reached when the name is dangerous or opening failed, so true may also mean that only the
  // folder was shown. A path that does not exist gives false.
  return platform::PathExists(path) && platform::ShowInFolder({path});
}

bool OpenFolderAndSelectFile(const std::string& folder, const std::vector<std::string>& names) {
  std::vector<std::string> paths;
  for (const std::string& name : names) paths.push_back(platform::JoinPath(folder, name));
  // Without names the folder itself is shown.
  if (paths.empty()) paths.push_back(folder);
  return platform::ShowInFolder(paths);
}

std::vector<std::string> GetMacAddresses(bool dashes) {
  std::vector<std::string> result;
  for (const platform::NetworkAdapter& adapter : platform::ListNetworkAdapters()) {
    // An adapter without an address would put an empty string into the result.
    if (adapter.loopback || !adapter.up || adapter.is_virtual || adapter.hardware_address.empty()) continue;
    std::string text = platform::crypto::ToHex(adapter.hardware_address, true);
    if (dashes) {
      // Each dash moves the rest by one, hence steps of three: "001A2B" gets dashes at 2 and 5 and
      // becomes "00-1A-2B", where 8 is the end.
      for (size_t i = 2; i < text.size(); i += 3) text.insert(i, "-");
    }
    result.push_back(std::move(text));
  }
  return result;
}

bool HasAutoRunEntry() {
  return platform::HasAutostart(kAutoRunName);
}

bool AddAutoRunEntry() {
  // The entry outlives this process, so it has to name the file that will be there at the next
  // session. An empty name writes no entry.
  const std::string program = GetLauncherFile();
  return !program.empty() && platform::SetAutostart(kAutoRunName, "Quorvane", {program, "--auto-run"});
}

bool RemoveAutoRunEntry() {
  return platform::RemoveAutostart(kAutoRunName);
}

bool TryCreateRelaunchMutex() {
  // Never given back: it lives as long as the process.
  static auto* const channel = new platform::InstanceChannel;
  static std::atomic<bool> asked = false;
  // One attempt for each process: a second call gives false even if the first could not take the
  // name.
  if (asked.exchange(true)) return false;
  // The channel is wanted for its name alone; what arrives on it is ignored.
  return channel->Listen("IsRelaunchMutex", [](const std::string&) { return false; });
}

void ReLaunchApp(const platform::CommandLine& line) {
  // This uses up the one attempt of the process. Whoever calls TryCreateRelaunchMutex beforehand
  // makes this function return without starting anything.
  if (!TryCreateRelaunchMutex()) return;
  // The new process is told the id of this one, as that is the process whose end it waits for.
  std::vector<std::string> command = {GetLauncherFile(),
                                      "--wait-for-relaunch=" + std::to_string(platform::GetProcessId())};
  for (const std::string& word : line.words()) {
    // A client that was itself relaunched still carries this word with the id of its predecessor.
    // Passed on, it would stand beside the new one and name a process that is gone.
    if (!word.starts_with("--wait-for-relaunch")) command.push_back(word);
  }
  LOG(INFO) << "ReLaunchApp";
  platform::StartProcess(command);
}

}  // namespace win
}  // namespace shared
