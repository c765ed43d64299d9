#pragma once

#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "shared/error.h"
#include "storage/base/connection.h"

namespace storage {

// Base of everything that owns a database, but for the search indexes, which can be thrown away. QX_DB.
class SingleThreadStorage {
 public:
  SingleThreadStorage(const SingleThreadStorage&) = delete;

  // One transaction; they nest. False, and nothing of it is left: it is not open, the work answered false, or the
  // commit failed.
  bool ExecuteInTransaction(const std::function<bool()>& work);
  shared::ErrorPtr GetLastError() const;

 protected:
  SingleThreadStorage() = default;
  ~SingleThreadStorage();

  // Brings the tables one or more versions further and tells the version reached.
  using UpgradeFunction = std::function<bool(int* version)>;
  // Appends the steps that lead from a version to the current one.
  virtual void GetUpgradeFunctions(int version, std::vector<UpgradeFunction>* steps) = 0;
  // Within the savepoint in which the tables are created: a failure leaves the file as it was. A new database gets the
  // target at once. `name` is for the log.
  bool Upgrade(int target, const std::string& name);

  // Opens a database with write-ahead log and runs `initialize` in one savepoint: it upgrades and creates the tables.
  // It may run twice, since a file that turns out to be damaged is put aside and made anew.
  bool OpenDatabase(const std::string& path, int cache_pages, const std::function<bool()>& initialize);

  std::unique_ptr<Connection2> connection_;  // null: not open

 private:
  bool RunUpgrade(int version, int target, const std::string& name);
};

}  // namespace storage
