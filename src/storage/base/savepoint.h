#pragma once

#include <functional>
#include <string>

namespace storage {

class Connection2;

// A transaction that nests: only the outermost one commits. Connection2::RunInSavepoint serves most callers.
class ScopedSavepoint {
 public:
  explicit ScopedSavepoint(Connection2* connection);
  ~ScopedSavepoint();  // rolls back what was not released
  ScopedSavepoint(const ScopedSavepoint&) = delete;

  bool Begin();
  bool Release();     // true when it is not active
  void RollbackTo();  // stays active: a Release or the end must follow

  // When the outermost savepoint of the connection has ended; at once when none is open, since each statement is
  // committed then. On the connection's thread.
  using EndTask = std::function<void(bool committed)>;
  static void RunAfterOutermost(Connection2* connection, EndTask task);

 private:
  void End(bool committed);
  bool Run(const char* command);

  Connection2* const connection_;
  std::string name_;  // no other that is open on the connection has it
  bool active_ = false;
};

// `work` runs before each commit of the connection; when it answers false, nothing is committed. Whoever sets it takes
// it away, with an empty one, before the connection goes.
void SetBeforeCommit(const Connection2* connection, std::function<bool()> work);

}  // namespace storage
