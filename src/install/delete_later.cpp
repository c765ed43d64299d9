#include "install/delete_later.h"

#include "install/app_distribution.h"
#include "install/install_util.h"
#include "install/installed_files.h"
#include "install/setup_util.h"
#include "platform/base/log.h"
#include "platform/files/empty_folders.h"
#include "platform/files/files.h"
#include "platform/files/path.h"
#include "platform/system/process.h"
#include "platform/system/registry.h"

namespace installer {
namespace {

using platform::Registry;
using platform::RegistryRoot;
using Renames = std::vector<std::pair<std::string, std::string>>;

constexpr RegistryRoot kRoot = RegistryRoot::kLocalMachine;
constexpr char kKey[] = "SYSTEM\\CurrentControlSet\\Control\\Session Manager", kValue[] = "PendingFileRenameOperations";
constexpr std::string_view kPrefix = "\\??\\";
constexpr uint32_t kTexts = 7;  // each ends with a zero, and all of them with another one

bool Write(const Renames& renames) {
  if (renames.empty()) return InstallUtil::DeleteValue(kRoot, kKey, kValue);
  std::string data;
  for (const auto& [from, to] : renames) data.append(from).append(1, '\0').append(to).append(1, '\0');
  return Registry::GetInstance()->CreateKey(kRoot, kKey) != Registry::kFailed &&
         Registry::GetInstance()->SetValue(kRoot, kKey, {kValue, kTexts, data.append(1, '\0')});
}

std::string ToPath(const std::string& listed) {
  return listed.starts_with(kPrefix) ? listed.substr(kPrefix.size()) : listed;
}

// What a list in a file says is not believed further than this.
bool IsOurs(const std::string& path) {
  const std::string folder = GetInstalledAppPath(), clean = platform::CleanPath(path);
  if (folder.empty() || clean != path) return false;
  return InstallUtil::IsPathUnder(folder, path) ||
         platform::IsInside(path, platform::JoinPath(platform::FolderOf(folder), "Temp"));
}

// The version that the launcher starts next, or one that runs.
bool IsInUse(const std::string& path) {
  const std::string launcher = GetInstalledClientPath();
  if (platform::GetProgramVersion(launcher) == platform::NameOf(path)) return true;
  return std::ranges::any_of(platform::ListProcesses(), [&](const platform::ProcessInfo& process) {
    return !process.program.empty() && platform::IsInside(process.program, path);
  });
}

}  // namespace

Renames DeleteAfterRebootHelper::ReadPendingRenames() {
  const auto value = Registry::GetInstance()->GetValue(kRoot, kKey, kValue);
  if (!value || value->type != kTexts) return {};
  std::vector<std::string> texts;
  for (std::string_view rest = value->data; rest.size() > 1;) {
    const size_t end = std::min(rest.find('\0'), rest.size());
    texts.emplace_back(rest.substr(0, end));
    rest.remove_prefix(std::min(end + 1, rest.size()));
  }
  Renames renames;
  for (size_t i = 0; i + 1 < texts.size(); i += 2) renames.emplace_back(texts[i], texts[i + 1]);
  return renames;
}

bool DeleteAfterRebootHelper::ScheduleForDeletion(const std::string& path) {
  Renames renames = ReadPendingRenames();
  renames.emplace_back(std::string(kPrefix) + path, "");
  const bool done = Write(renames);
  if (!done) LOG(ERROR) << "Could not schedule " << path << " for deletion.";
  return done;
}

bool DeleteAfterRebootHelper::DropPendingDeletions(const std::string& folder) {
  Renames renames = ReadPendingRenames();
  const size_t dropped =
      std::erase_if(renames, [&](const auto& rename) { return platform::IsInside(ToPath(rename.first), folder); });
  return dropped == 0 || Write(renames);
}

void DeleteAfterRebootHelper::DeletePending() {
  Renames renames = ReadPendingRenames();
  const size_t gone = std::erase_if(renames, [](const auto& rename) {
    const std::string path = ToPath(rename.first);
    if (!rename.second.empty() || !IsOurs(path) || IsInUse(path)) return false;
    const bool version = platform::IsFolder(path) && platform::IsInside(path, GetInstalledAppPath());
    return version ? DeleteInstalledFiles(path) : platform::DeletePath(path, true);
  });
  if (gone > 0) Write(renames);
}

void DeleteAfterRebootHelper::DeletePendingUnlessInstalling() {
  if (ReadPendingRenames().empty() || !AcquireInstallerMutex()) return;
  DeletePending();
  ReleaseInstallerMutex();
}

SelfCleaningTempDir::~SelfCleaningTempDir() {
  if (!temp_dir_.empty() && !Delete()) LOG(WARNING) << "Failed to clean temp dir in dtor " << temp_dir_;
}

bool SelfCleaningTempDir::Initialize(const std::string& parent, const std::string& name) {
  if (!temp_dir_.empty()) {
    LOG(ERROR) << "Attempting to re-initialize a SelfCleaningTempDir.";
    return false;
  }
  std::string missing;
  for (std::string folder = parent; !folder.empty() && folder != "/" && !platform::PathExists(folder);
       folder = platform::FolderOf(folder)) {
    missing = folder;
  }
  const std::string path = platform::JoinPath(parent, name);
  if (DeleteLeftover(path)) {
    temp_dir_ = platform::CreateFolder(path) ? path : "";
  } else {
    temp_dir_ = platform::CreateTemporaryFolder(parent, name);
  }
  if (!temp_dir_.empty()) base_to_delete_ = missing;
  return !temp_dir_.empty();
}

bool SelfCleaningTempDir::DeleteLeftover(const std::string& path) {
  const auto info = platform::GetFileInfo(path);
  if (!info) return true;
  const bool ours = info->folder && !info->link &&
                    std::ranges::all_of(platform::ListFolder(path), [](const platform::FileInfo& entry) {
                      return entry.name.starts_with("source") || entry.name.starts_with("scoped_dir_");
                    });
  return ours && platform::DeletePath(path, true);
}

bool SelfCleaningTempDir::Delete() {
  if (temp_dir_.empty()) {
    LOG(ERROR) << "Attempting to Delete an uninitialized SelfCleaningTempDir.";
    return false;
  }
  if (!platform::DeletePath(temp_dir_, true) && !DeleteAfterRebootHelper::ScheduleForDeletion(temp_dir_)) return false;
  platform::DeleteEmptyFolders(platform::FolderOf(temp_dir_), base_to_delete_);
  base_to_delete_.clear();
  temp_dir_.clear();
  return true;
}

}  // namespace installer
