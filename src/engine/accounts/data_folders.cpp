/*
 * Recognises data folders by the databases in them, searches the computer for them, and takes the
 * account of such a folder into the client. The search and the checks read the disk, so
 * FindQuorvaneData runs them as a task on QX_FILE. Paths are compared with IsSameFile where it
 * matters whether a folder is our own or belongs to a known account. LoadAccountFolder tries three
 * ways in a fixed order, and the first that fits gives the answer.
 */
#include "engine/accounts/data_folders.h"

#include <algorithm>
#include <array>

#include "engine/accounts/account_life_span.h"
#include "model/cache/accounts.h"
#include "model/cache/cache_manager.h"
#include "platform/base/log.h"
#include "platform/files/file_lock.h"
#include "platform/files/files.h"
#include "platform/files/known_folders.h"
#include "platform/files/path.h"
#include "platform/files/volumes.h"
#include "shared/paths.h"
#include "shared/thread_manager.h"

namespace qx {
namespace {

constexpr std::array kRootFiles = {"app.db", "calendar.db", "contacts.db"};
constexpr std::array kAccountFiles = {"mail.db", "content.db", "search.db"};

// All three names must be there as files; a folder with such a name does not count.
bool HoldsFiles(const std::string& folder, const std::array<const char*, 3>& names) {
  return std::ranges::all_of(names, [&](const char* name) {
    const auto file = platform::GetFileInfo(platform::JoinPath(folder, name));
    return file && !file->folder;
  });
}

bool IsAccountDataFolder(const std::string& folder) {
  return HoldsFiles(folder, kAccountFiles);
}

std::vector<std::string> ListVisibleFolders(const std::string& folder) {
  std::vector<std::string> folders;
  for (const platform::FileInfo& file : platform::ListFolder(folder)) {
    // Following links could lead back up the tree or to the same folder by a second path.
    if (file.folder && !file.link && !file.name.starts_with('.')) {
      folders.push_back(platform::JoinPath(folder, file.name));
    }
  }
  return folders;
}

std::vector<std::string> FindOnThisComputer(bool accounts_only) {
  const std::string home = platform::GetKnownFolder(platform::KnownFolder::kHome);
  // The parent of our own data, too: an earlier version may have kept its data beside it.
  std::vector<std::string> places = {home, platform::FolderOf(shared::GetRootDir())};
  for (const platform::Volume& volume : platform::ListVolumes()) {
    // A fixed disk with the system on it is not searched from its top; the home folder and the
    // parent of our data are in the list already. A removable one is taken in any case.
    const bool keeps_data = volume.kind == platform::Volume::kFixed && !volume.holds_system;
    if (keeps_data || volume.kind == platform::Volume::kRemovable) places.push_back(volume.mount_point);
  }
  std::vector<std::string> found = FindDataRoots(places);
  const std::string own = shared::GetPath(shared::paths::DIR_DATA);
  // The same folder can be reached by differently written paths, so the text alone would not rule
  // out our own data. With accounts_only, a root without account folders is dropped too.
  std::erase_if(found, [&](const std::string& folder) {
    return platform::IsSameFile(folder, own) || (accounts_only && ListAccountDataFolders(folder).empty());
  });
  return found;
}

}  // namespace

bool IsDataRootFolder(const std::string& folder) {
  return HoldsFiles(folder, kRootFiles);
}

// For "x" with a root in "x/data" this gives "x/data". If "x" is a root itself, or neither is one,
// it gives "x" back, so the result still has to be checked.
std::string FindDataRoot(const std::string& folder) {
  const std::string inner = platform::JoinPath(folder, "data");
  return !IsDataRootFolder(folder) && IsDataRootFolder(inner) ? inner : folder;
}

DataRootState CheckDataRoot(const std::string& folder) {
  const bool can_write = platform::CanCreateIn(folder);
  if (!IsDataRootFolder(folder)) {  // a closed folder does not show what it holds
    // A folder that lets nothing be created and lists nothing may be closed or just empty, which
    // counts as no rights. If it is writable or shows any entry, it is known to hold no data root.
    return can_write || !platform::ListFolder(folder).empty() ? DataRootState::kNoData : DataRootState::kNoRights;
  }
  const auto is_read_only = [&](const char* name) { return platform::IsReadOnly(platform::JoinPath(folder, name)); };
  if (!can_write || std::ranges::any_of(kRootFiles, is_read_only)) return DataRootState::kNoRights;
  // The lock object is a temporary and ends with this statement, so the answer tells of this
  // moment only. Any outcome but kHeldByOther counts as usable.
  const bool used = platform::FileLock().Take(platform::JoinPath(folder, "lock")) == platform::FileLock::kHeldByOther;
  return used ? DataRootState::kInUse : DataRootState::kUsable;
}

bool IsUsedByOtherClient(const std::string& folder) {
  const std::string own = shared::GetPath(shared::paths::DIR_DATA);
  // An account folder lies directly in its root, so the parent is checked as well: for
  // "root/account" both "root/account" and "root".
  const std::string places[] = {folder, platform::FolderOf(folder)};
  return std::ranges::any_of(places, [&](const std::string& place) {
    return !platform::IsSameFile(place, own) && CheckDataRoot(place) == DataRootState::kInUse;
  });
}

std::vector<std::string> ListAccountDataFolders(const std::string& folder) {
  std::vector<std::string> accounts = ListVisibleFolders(folder);
  std::erase_if(accounts, [](const std::string& inner) { return !IsAccountDataFolder(inner); });
  // The folder itself counts only if none of its subfolders is an account.
  if (accounts.empty() && IsAccountDataFolder(folder)) accounts.push_back(folder);
  return accounts;
}

// A place itself is not tested, only the folders in it and those in them: for "p" these are "p/a"
// and "p/a/b". If both "p" and "p/a" are places, "p/a/b" turns up twice and is kept once.
std::vector<std::string> FindDataRoots(const std::vector<std::string>& places) {
  std::vector<std::string> found;
  const auto look_at = [&found](const std::string& folder) {
    if (IsDataRootFolder(folder) && std::ranges::find(found, folder) == found.end()) found.push_back(folder);
  };
  for (const std::string& place : places) {
    const std::vector<std::string> folders = ListVisibleFolders(place);
    std::ranges::for_each(folders, look_at);
    for (const std::string& folder : folders) std::ranges::for_each(ListVisibleFolders(folder), look_at);
  }
  return found;
}

void FindQuorvaneData(bool accounts_only, std::function<void(const std::vector<std::string>& folders)> callback) {
  shared::PostTaskForResult(
      shared::QX_FILE, [=] { return FindOnThisComputer(accounts_only); }, std::move(callback));
}

void LoadAccountFolder(const std::string& folder,
                       std::function<void(LoadedAccount result, const std::string& email)> callback) {
  LOG(INFO) << "Load: Path=" << folder;
  // An account that the client already has is a success, and the callback then runs before this
  // function returns.
  for (const cache::AccountInfoPtr& account : cache::GetAccounts()) {
    if (platform::IsSameFile(account->meta.data_path, folder)) return callback(LoadedAccount::kLoaded, "");
  }
  // A removed account that still has this folder is made active again; it must be looked for
  // before the import, which would treat the folder as a new account.
  for (const entity::AccountMeta& removed : cache::GetCacheManager()->removed_accounts()) {
    if (!platform::IsSameFile(removed.data_path, folder)) continue;
    return AccountLifeSpan::DoActive(removed.id, [callback](bool active) {
      callback(active ? LoadedAccount::kLoaded : LoadedAccount::kFailed, "");
    });
  }
  // Only the import passes an email on; the other ways leave it empty.
  AccountLifeSpan::DoImport(folder, [callback](int result, const std::string& email) {
    callback(result == AccountLifeSpan::kImported        ? LoadedAccount::kLoaded
             : result == AccountLifeSpan::kAccountExists ? LoadedAccount::kExists
                                                         : LoadedAccount::kFailed,
             email);
  });
}

}  // namespace qx
