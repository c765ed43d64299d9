/*
 * Opens a database and brings its tables to the wanted version. OpenDatabase runs `initialize` in
 * one savepoint; Upgrade, meant to be called from there, compares versions and lets RunUpgrade
 * take the steps that the derived class appends. A false answer that `initialize` passes on undoes
 * the savepoint. A null connection_ means not open, and Upgrade needs one that is not null.
 */
#include "storage/base/single_thread_storage.h"

#include "platform/base/log.h"
#include "storage/base/damaged_databases.h"
#include "storage/base/rescue.h"
#include "storage/base/statement_values.h"
#include "storage/base/watched_connection.h"

namespace storage {

SingleThreadStorage::~SingleThreadStorage() {
  if (connection_ && connection_->is_open()) connection_->Execute("PRAGMA optimize");
}

bool SingleThreadStorage::ExecuteInTransaction(const std::function<bool()>& work) {
  return connection_ && connection_->RunInSavepoint(work);
}

shared::ErrorPtr SingleThreadStorage::GetLastError() const {
  return connection_ ? connection_->GetLastError() : nullptr;
}

bool SingleThreadStorage::OpenDatabase(const std::string& path, int cache_pages,
                                       const std::function<bool()>& initialize) {
  connection_ = std::make_unique<WatchedConnection>(path);
  connection_->set_journal_mode(Connection2::kWal);
  connection_->set_cache_size(cache_pages);
  // The first pass opens the file as it is, unless it is marked already. Damage found then leads
  // to Close, since a rescue needs a file that nobody has open, and the second pass rescues and
  // opens again. Damage in the second pass ends the loop.
  for (const bool again : {false, true}) {
    if (IsMarkedForRescue(path)) {
      // The mark stays when the rescue fails, so the next OpenDatabase tries again before it opens
      // the path.
      if (!RescueIfDamaged(path, {.damage_has_shown = true})) break;
      RemoveRescueMark(path);
    }
    const bool opened = connection_->Open(path, Connection2::kFail);
    if (opened && connection_->SetSynchronous(Connection2::kNormal) && connection_->RunInSavepoint(initialize)) {
      return true;
    }
    if (again || !connection_->is_damaged()) break;  // damage leaves a mark
    connection_->Close();
  }
  connection_.reset();
  return false;
}

bool SingleThreadStorage::Upgrade(int target, const std::string& name) {
  int version = 0;
  if (!connection_->GetUserVersion(&version)) {
    LOG(ERROR) << name << " get version failed";
    return false;
  }
  if (version == target) return true;
  // SQLite gives a new file the user version 0, so 0 cannot serve as a version of existing tables.
  if (version == 0) {
    LOG(INFO) << name << " is all fresh";
    if (connection_->SetUserVersion(target)) return true;
    LOG(ERROR) << name << " set new version failed. New version is " << target;
    return false;
  }
  if (version < 0 || version > target) {
    LOG(WARNING) << name << " is not supported. Current version is " << version;
    std::string file;
    ReadFirstValue(connection_->Prepare("SELECT file FROM pragma_database_list WHERE name='main'").get(), &file);
    if (version > target) NoteLaterDatabase(file);
    return false;
  }
  return RunUpgrade(version, target, name);
}

bool SingleThreadStorage::RunUpgrade(int version, int target, const std::string& name) {
  std::vector<UpgradeFunction> steps;
  GetUpgradeFunctions(version, &steps);
  if (steps.empty()) {
    LOG(ERROR) << name << " no upgrade function(s) from " << version << " to " << target;
    return false;
  }
  LOG(INFO) << name << " upgrading...";
  int reached = 0;
  // Each step overwrites `reached`, and the last one decides. From 3 to 5, two steps may set 4 and
  // then 5; if the last set 4, the upgrade would fail below.
  for (const UpgradeFunction& step : steps) {
    if (!step(&reached)) {
      LOG(ERROR) << version << " -> ? FAILURE";
      return false;
    }
    LOG(INFO) << version << " -> " << reached << " DONE";
  }
  if (reached != target) {
    LOG(INFO) << "All upgrade work(s) done but version " << target << " is expected.";
    return false;
  }
  if (!connection_->SetUserVersion(target)) {
    LOG(ERROR) << "Set version to " << target << " FAILURE";
    return false;
  }
  LOG(INFO) << name << " upgrade done";
  return true;
}

}  // namespace storage
