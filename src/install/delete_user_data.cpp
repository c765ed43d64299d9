#include "install/uninstall.h"
#include "platform/base/log.h"
#include "platform/files/file_lock.h"
#include "platform/files/files.h"
#include "platform/files/known_folders.h"
#include "platform/files/path.h"
#include "platform/sql/connection.h"
#include "shared/paths.h"

namespace installer {
namespace {

using platform::JoinPath;

constexpr char kFolderNote[] = ".directory";  // tells the file manager what the folder is

bool DeleteIfEmpty(const std::string& folder) {
  return platform::IsFolder(folder) && platform::ListFolder(folder).empty() && platform::DeletePath(folder, false);
}

std::vector<std::string> ReadAccountFolders(const std::string& database_file) {
  std::vector<std::string> folders;
  platform::sql::Connection database;
  if (!platform::PathExists(database_file) || !database.Open(database_file, platform::sql::Connection::kExisting)) {
    LOG(WARNING) << "cannot find app.db";
    return folders;
  }
  const auto list = database.Prepare("SELECT DataPath FROM Account");
  while (list && list->Step()) folders.emplace_back(list->GetText(0));
  return folders;
}

// It bears the account's address and holds its mails; anything else is none, whatever a database says.
bool DeleteAccountFolder(const std::string& folder) {
  if (!platform::PathExists(folder)) return true;
  if (platform::NameOf(folder).find('@') == std::string::npos || !platform::PathExists(JoinPath(folder, "mail.db"))) {
    LOG(WARNING) << folder << " seems not valid?";
    return true;
  }
  LOG(INFO) << "Got account path from sqlite db: " << folder;
  if (!platform::DeletePath(folder, true)) {
    LOG(ERROR) << "Failed deleting account path";
    return false;
  }
  // The folder of all accounts on another disk has nothing left but our note. Those above are the user's.
  const std::string parent = platform::FolderOf(folder);
  const std::vector<platform::FileInfo> left = platform::ListFolder(parent);
  if (left.size() == 1 && left[0].name == kFolderNote) platform::DeletePath(JoinPath(parent, kFolderNote), false);
  DeleteIfEmpty(parent);
  return true;
}

// A folder that the user once chose may hold files of his own.
bool DeleteMovedData(const std::string& folder) {
  constexpr std::string_view kDatabases[] = {"app.db", "calendar.db", "contacts.db"};
  constexpr std::string_view kOthers[] = {"images", "filters", "lock", kFolderNote};
  bool done = true;
  for (const platform::FileInfo& entry : platform::ListFolder(folder)) {
    const bool ours =
        std::ranges::count(kOthers, entry.name) > 0 ||
        std::ranges::any_of(kDatabases, [&](std::string_view name) { return entry.name.starts_with(name); });
    if (ours) done &= platform::DeletePath(JoinPath(folder, entry.name), true);
  }
  DeleteIfEmpty(folder);
  return done;
}

}  // namespace

bool DeleteUserData() {
  const std::string root = shared::GetRootDir(), data = shared::GetPath(shared::paths::DIR_DATA);
  if (root.empty()) return true;
  platform::FileLock lock;
  if (platform::IsFolder(data) && lock.Take(JoinPath(data, "lock")) == platform::FileLock::kHeldByOther) {
    LOG(ERROR) << "A client that runs from elsewhere works with " << data;
    return false;
  }
  bool done = true;
  for (const std::string& folder : ReadAccountFolders(shared::GetPath(shared::paths::FILE_APP_DB))) {
    done &= DeleteAccountFolder(folder);
  }
  if (!platform::IsInside(data, root)) done &= DeleteMovedData(data);
  VLOG(1) << "Deleting user profile " << root;
  if (!platform::DeletePath(root, true)) {
    LOG(ERROR) << "Failed to delete user profile dir: " << root;
    return false;
  }
  DeleteIfEmpty(platform::FolderOf(root));
  // Here the browser engine puts a first copy of its settings, whatever folder it is given.
  const std::string other = JoinPath(platform::GetKnownFolder(platform::KnownFolder::kData), "Quorvane");
  platform::DeletePath(JoinPath(other, "QtWebEngine"), true);
  DeleteIfEmpty(other);
  return done;
}

}  // namespace installer
