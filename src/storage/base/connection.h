#pragma once

#include <cstdint>
#include <functional>
#include <set>
#include <string>

#include "platform/sql/connection.h"
#include "shared/error.h"

namespace storage {

// The one connection of a storage, on the thread that owns it. It opens with the settings made before.
class Connection2 : public platform::sql::Connection {
 public:
  enum JournalMode { kTruncate, kDelete, kPersist, kWal };
  void set_journal_mode(JournalMode mode) { journal_mode_ = mode; }
  void set_cache_size(int pages) { cache_size_ = pages; }  // 0: the engine's own

  // kPutAside: a file that is damaged or no database is renamed ("app.db.damaged-20260131-235959"), and a new one
  // made. What it held can still be rescued.
  enum IfDamaged { kFail, kPutAside };
  bool Open(const std::string& path, IfDamaged if_damaged = kPutAside, Mode mode = kCreate);
  bool is_damaged() const { return damaged_; }  // a statement since Open failed because of it
  // Grows with every failure: who reads many values, of which some may be missing, sees whether all statements ran.
  int64_t failure_count() const { return failure_count_; }

  bool GetUserVersion(int* version);
  bool SetUserVersion(int version);
  enum Synchronous { kOff, kNormal, kFull, kExtra };
  bool SetSynchronous(Synchronous mode, const std::string& schema = {});
  bool EnableRecursiveTriggers();
  bool DoesTableExist(const std::string& table, const std::string& schema = "main");  // letter case does not count

  // Makes QXInSet(value, ?) known to SQL: whether the set that BindIdSet bound holds the value.
  bool RegisterInSetFunction();

  // Of the last file operation that failed; null: none did.
  shared::ErrorPtr GetLastError() const;

  // Runs the work in one savepoint; they nest, and the outermost commits. False: it could not begin, the work answered
  // false, or the commit failed; then nothing of it is left.
  bool RunInSavepoint(const std::function<bool()>& work);

 protected:
  void OnError(int code, const std::string& sql) override;

 private:
  friend class ScopedSavepoint;
  bool OpenOnce(const std::string& path, Mode mode);

  int open_savepoints_ = 0;
  bool damaged_ = false;
  int64_t failure_count_ = 0;
  JournalMode journal_mode_ = kTruncate;
  int cache_size_ = 0;
};

// For the second argument of QXInSet. The set lives and stays as it is until the statement is reset or gone.
bool BindIdSet(platform::sql::Statement* statement, int index, const std::set<int64_t>& ids);

// Renames a database with its journals, so that nothing of it is lost and the path is free.
bool PutDatabaseAside(const std::string& path);

}  // namespace storage
