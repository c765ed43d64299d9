/*
 * Holds, for the whole process, the damaged databases that the user is yet to be told about, and
 * calls a watcher when one is added. What must outlast the process is a mark file beside the
 * database, which the next start can look for. The paths of databases from a later version are
 * kept in memory only. One mutex guards all these variables.
 */
#include "storage/base/damaged_databases.h"

#include <algorithm>
#include <mutex>
#include <set>
#include <utility>

#include "platform/base/log.h"
#include "platform/files/files.h"
#include "platform/files/path.h"

namespace storage {
namespace {

std::mutex lock;
std::vector<DamagedDatabase> noted;
std::function<void()> watcher;
std::set<std::string> later_databases;

std::string GetMarkPath(const std::string& path) {
  return path + ".to-rescue";
}

}  // namespace

void NoteDamagedDatabase(DamagedDatabase database) {
  std::function<void()> on_noted;
  {
    const std::lock_guard guard(lock);
    noted.push_back(std::move(database));
    // Copied, to be called after the lock is released: a watcher that calls TakeDamagedDatabases
    // at once would otherwise wait for itself.
    on_noted = watcher;
  }
  if (on_noted) on_noted();
}

std::vector<DamagedDatabase> TakeDamagedDatabases() {
  const std::lock_guard guard(lock);
  // Empties the list, so an entry is handed out once.
  return std::exchange(noted, {});
}

void WatchDamagedDatabases(std::function<void()> on_noted) {
  bool is_waiting = false;
  {
    const std::lock_guard guard(lock);
    // Replaces the former watcher; an empty function ends the watching.
    watcher = on_noted;
    is_waiting = !noted.empty();
  }
  if (on_noted && is_waiting) on_noted();
}

void MarkForRescue(const std::string& path) {
  LOG(ERROR) << "Damaged, the next start will rescue what can be read: " << path;
  // The mark is an empty file whose existence alone counts. If it cannot be written, the damage is
  // still noted for this run.
  if (!platform::WriteFile(GetMarkPath(path), "")) LOG(ERROR) << "The damage cannot be noted beside " << path;
  NoteDamagedDatabase({.name = path});
}

bool IsMarkedForRescue(const std::string& path) {
  return platform::PathExists(GetMarkPath(path));
}

void RemoveRescueMark(const std::string& path) {
  if (!IsMarkedForRescue(path)) return;
  platform::DeletePath(GetMarkPath(path), false);
  const std::lock_guard guard(lock);
  // Matches the entries of MarkForRescue, which carry the whole path; those of PutDatabaseAside
  // carry the file name and stay.
  std::erase_if(noted, [&](const DamagedDatabase& database) { return database.name == path; });
}

void NoteLaterDatabase(const std::string& path) {
  const std::lock_guard guard(lock);
  later_databases.insert(path);
}

bool HoldsLaterDatabase(const std::string& folder) {
  const std::lock_guard guard(lock);
  return std::ranges::any_of(
      later_databases, [&](const std::string& path) { return platform::IsSameFile(platform::FolderOf(path), folder); });
}

}  // namespace storage
