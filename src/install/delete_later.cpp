/*
 * Deletes temporary setup folders and unused versions, and lists in the registry what could not go
 * yet. SelfCleaningTempDir makes a folder, marks it and locks it; its Delete falls back to
 * ScheduleForDeletion, and DeletePending works the list off later. Each change of the list reads
 * it whole, alters it and writes it whole. A listed folder without the mark goes only if it is an
 * unused version in the installation, and a marked one stays while another process holds its lock.
 */
#include "install/delete_later.h"

#include "install/app_distribution.h"
#include "install/install_util.h"
#include "install/installed_files.h"
#include "install/installer_state.h"
#include "install/setup_util.h"
#include "platform/base/log.h"
#include "platform/files/empty_folders.h"
#include "platform/files/files.h"
#include "platform/files/path.h"
#include "platform/system/process.h"
#include "platform/system/registry.h"

namespace installer {
namespace {

using DeleteAfterRebootHelper::Renames;
using platform::JoinPath;
using platform::Registry;
using platform::RegistryRoot;

constexpr RegistryRoot kRoot = RegistryRoot::kLocalMachine;
constexpr char kKey[] = "SYSTEM\\CurrentControlSet\\Control\\Session Manager", kValue[] = "PendingFileRenameOperations";
constexpr std::string_view kPrefix = "\\??\\";
constexpr uint32_t kTexts = 7;               // each ends with a zero, and all of them with another one
constexpr char kMark[] = ".quorvane-setup";  // says which was the first folder that had to be made
constexpr int64_t kLongestPath = 4096;

bool Write(const Renames& renames) {
  if (renames.empty()) return InstallUtil::DeleteValue(kRoot, kKey, kValue);
  std::string data;
  // An empty target still gets its zero, so the pair of A and "" becomes A and three zeros: one
  // after A, one for the empty text and one for the end of the list.
  for (const auto& [from, to] : renames) data.append(from).append(1, '\0').append(to).append(1, '\0');
  return Registry::GetInstance()->CreateKey(kRoot, kKey) != Registry::kFailed &&
         Registry::GetInstance()->SetValue(kRoot, kKey, {kValue, kTexts, data.append(1, '\0')});
}

std::string ToPath(const std::string& listed) {
  return listed.starts_with(kPrefix) ? listed.substr(kPrefix.size()) : listed;
}

// A version that a launcher starts next, or one that runs.
bool IsInUse(const std::string& version_folder) {
  const std::string folder = platform::FolderOf(version_folder), version = platform::NameOf(version_folder);
  for (const std::string& launcher : {AppDistribution::GetProgramFileName(), std::string(kNewLauncher)}) {
    // The version that a launcher carries is the name of the folder it belongs to, so a match with
    // either launcher keeps that folder.
    if (platform::GetProgramVersion(JoinPath(folder, launcher)) == version) return true;
  }
  return std::ranges::any_of(platform::ListProcesses(), [&](const platform::ProcessInfo& process) {
    return platform::IsInside(process.program, version_folder) ||
           (platform::FolderOf(process.program) == folder && platform::GetProgramVersion(process.program) == version);
  });
}

bool IsMarked(const std::string& folder) {
  const auto info = platform::GetFileInfo(folder);
  // A link is refused even if the folder behind it has a mark, since that folder lies elsewhere.
  return info && info->folder && !info->link && platform::PathExists(JoinPath(folder, kMark));
}

// What setup put there, then the mark, and the folder unless something of the user's is left in it. False: not all.
bool DeleteMarked(const std::string& folder) {
  platform::FileLock lock;
  if (lock.TakeFolder(folder) == platform::FileLock::kHeldByOther) return false;  // that setup still runs
  for (const platform::FileInfo& entry : platform::ListFolder(folder)) {
    const bool ours =
        entry.folder && !entry.link && (entry.name.starts_with("source") || entry.name.starts_with("scoped_dir_"));
    // Returning here leaves the mark in place, so that a later run still knows the folder as ours
    // and can try again.
    if (ours && !platform::DeletePath(JoinPath(folder, entry.name), true)) return false;
  }
  if (!platform::DeletePath(JoinPath(folder, kMark), false)) return false;
  platform::DeleteEmptyFolders(folder, folder);
  return true;
}

// What a list in a file says is not believed further than this.
bool DeleteListed(const std::string& path) {
  // What is gone already counts as deleted, so that its entry leaves the list.
  if (!platform::PathExists(path)) return true;
  if (IsMarked(path)) return DeleteMarked(path);
  const std::string installation = GetInstalledAppPath();
  // Without a mark the path must lie directly in the installation and have a version as its name.
  // IsInUse has to come before DeleteInstalledFiles, which is reached only when all the other
  // conditions hold.
  return !installation.empty() && platform::FolderOf(path) == installation && Version::Parse(platform::NameOf(path)) &&
         !IsInUse(path) && DeleteInstalledFiles(path);
}

}  // namespace

std::optional<Renames> DeleteAfterRebootHelper::ReadPendingRenames() {
  std::optional<platform::RegistryValue> value;
  if (!Registry::GetInstance()->ReadValue(kRoot, kKey, kValue, &value)) return {};
  if (!value) return Renames();
  if (value->type != kTexts) return {};
  std::vector<std::string> texts;
  // The last byte is the zero that ends the list, hence > 1. With A and three zeros, A is taken
  // and 2 bytes remain, then an empty text is taken and 1 remains. Empty texts must be kept: they
  // are the targets of deletions, and without them the pairs would shift.
  for (std::string_view rest = value->data; rest.size() > 1;) {
    const size_t end = std::min(rest.find('\0'), rest.size());
    texts.emplace_back(rest.substr(0, end));
    rest.remove_prefix(std::min(end + 1, rest.size()));
  }
  Renames renames;
  for (size_t i = 0; i + 1 < texts.size(); i += 2) renames.emplace_back(texts[i], texts[i + 1]);
  return renames;
}

bool DeleteAfterRebootHelper::ScheduleForDeletion(const std::string& folder) {
  std::optional<Renames> renames = ReadPendingRenames();
  // When the list cannot be read, nothing is written, or the entries already in it would be lost.
  if (renames) renames->emplace_back(std::string(kPrefix) + folder, "");
  const bool done = renames && Write(*renames);
  if (!done) LOG(ERROR) << "Could not schedule " << folder << " for deletion.";
  return done;
}

bool DeleteAfterRebootHelper::DropPendingDeletions(const std::string& folder) {
  std::optional<Renames> renames = ReadPendingRenames();
  const auto is_there = [&](const auto& rename) { return platform::IsInside(ToPath(rename.first), folder); };
  // Finding nothing to drop is a success and leaves the registry untouched.
  return renames && (std::erase_if(*renames, is_there) == 0 || Write(*renames));
}

void DeleteAfterRebootHelper::DeletePending() {
  std::optional<Renames> renames = ReadPendingRenames();
  // The deleting happens inside the condition: entries that went are erased, those that failed
  // stay for the next start, and renames to a real target are not touched.
  const auto delete_it = [](const auto& rename) { return rename.second.empty() && DeleteListed(ToPath(rename.first)); };
  if (renames && std::erase_if(*renames, delete_it) > 0) Write(*renames);
}

void DeleteAfterRebootHelper::DeletePendingUnlessInstalling() {
  const std::optional<Renames> renames = ReadPendingRenames();
  // The mutex is only asked for when something is listed. DeletePending then reads the list again,
  // as a setup may have changed it before the mutex was ours.
  if (!renames || renames->empty() || !AcquireInstallerMutex()) return;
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
  // FindMissingFolder must run before anything is created, for afterwards the parent exists and
  // nothing would be missing.
  const std::string missing = InstallUtil::FindMissingFolder(parent), made = DeleteLeftovers(parent, name);
  const std::string path = JoinPath(parent, name);
  if (platform::GetFileInfo(path)) {
    temp_dir_ = platform::CreateTemporaryFolder(parent, name);
  } else if (platform::CreateFolder(path)) {
    temp_dir_ = path;
  }
  if (temp_dir_.empty()) return false;
  // If /a/b had to be made for the parent /a/b/c, that is noted. If a run that was ended had made
  // it, nothing is missing now, and /a/b comes from the mark of that run, so it still gets removed
  // in the end.
  first_folder_ = missing.empty() ? made : missing;
  if (platform::WriteFile(JoinPath(temp_dir_, kMark), first_folder_)) {
    lock_.TakeFolder(temp_dir_);
    return true;
  }
  // A folder without a mark would not be recognized later, so it goes at once, and the empty path_
  // keeps the destructor from trying again.
  platform::DeleteEmptyFolders(temp_dir_, first_folder_.empty() ? temp_dir_ : first_folder_);
  temp_dir_.clear();
  return false;
}

std::string SelfCleaningTempDir::DeleteLeftovers(const std::string& parent, const std::string& name) {
  if (!platform::IsFolder(parent)) return {};
  std::string first;
  for (const platform::FileInfo& entry : platform::ListFolder(parent)) {
    const std::string path = JoinPath(parent, entry.name);
    if (!entry.name.starts_with(name) || !IsMarked(path)) continue;
    // Read before DeleteMarked, which deletes the mark as well.
    const std::string made = platform::ReadFile(JoinPath(path, kMark), kLongestPath).value_or("");
    // Only a folder that holds the parent is believed, because Delete later removes empty folders
    // up to it.
    if (!made.empty() && platform::IsInside(parent, made)) first = made;
    DeleteMarked(path);
  }
  // Ended before it had a mark.
  platform::DeleteEmptyFolders(JoinPath(parent, name), JoinPath(parent, name));
  return first;
}

bool SelfCleaningTempDir::Delete() {
  if (temp_dir_.empty()) {
    LOG(ERROR) << "Attempting to Delete an uninitialized SelfCleaningTempDir.";
    return false;
  }
  // DeleteMarked takes the lock of this folder itself, so ours is given up first.
  lock_.Release();
  if (!DeleteMarked(temp_dir_) && !DeleteAfterRebootHelper::ScheduleForDeletion(temp_dir_)) return false;
  platform::DeleteEmptyFolders(platform::FolderOf(temp_dir_), first_folder_);
  first_folder_.clear();
  temp_dir_.clear();
  return true;
}

}  // namespace installer
