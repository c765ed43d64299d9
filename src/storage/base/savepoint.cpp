#include "storage/base/savepoint.h"

#include <map>
#include <mutex>
#include <vector>

#include "storage/base/connection.h"
#include "storage/base/statement_values.h"

namespace storage {
namespace {

thread_local std::map<const Connection2*, std::vector<ScopedSavepoint::EndTask>> g_after_outermost;

// The same for each savepoint that nests as deep, so that the connection need not read its statements anew.
std::string MakeSavepointName(int depth) {
  return "BRLNSP" + std::to_string(depth + 1);
}

// Few connections have something to do then, so it is kept beside them. Each lives on a thread of its own.
std::mutex lock;
std::map<const Connection2*, std::function<bool()>> before_commit;

bool RunBeforeCommit(const Connection2* connection) {
  std::unique_lock guard(lock);
  const auto found = before_commit.find(connection);
  const std::function<bool()> work = found == before_commit.end() ? nullptr : found->second;
  guard.unlock();
  return !work || work();
}

}  // namespace

void SetBeforeCommit(const Connection2* connection, std::function<bool()> work) {
  const std::lock_guard guard(lock);
  if (work) {
    before_commit[connection] = std::move(work);
  } else {
    before_commit.erase(connection);
  }
}

ScopedSavepoint::ScopedSavepoint(Connection2* connection) : connection_(connection) {}

ScopedSavepoint::~ScopedSavepoint() {
  if (!active_) return;
  if (connection_->in_transaction()) {
    if (connection_->open_savepoints_ == 1) {
      connection_->Execute("ROLLBACK");  // works also where a release would fail again
    } else {
      RollbackTo();
      Run("RELEASE");
    }
  }
  End(false);
}

void ScopedSavepoint::End(bool committed) {
  if (--connection_->open_savepoints_ > 0) return;
  if (const auto waiting = g_after_outermost.extract(connection_)) {
    for (const auto& task : waiting.mapped()) task(committed);
  }
}

void ScopedSavepoint::RunAfterOutermost(Connection2* connection, EndTask task) {
  if (connection->open_savepoints_ == 0) return task(true);
  g_after_outermost[connection].push_back(std::move(task));
}

bool ScopedSavepoint::Begin() {
  // A failure within an outer savepoint has undone all of it. What began now would be kept although the outer one
  // fails.
  if (connection_->open_savepoints_ > 0 && !connection_->in_transaction()) return false;
  name_ = MakeSavepointName(connection_->open_savepoints_);
  active_ = Run("SAVEPOINT");
  if (active_) ++connection_->open_savepoints_;
  return active_;
}

bool ScopedSavepoint::Release() {
  if (!active_) return true;
  const bool undone = !connection_->in_transaction();
  if (!undone && connection_->open_savepoints_ == 1 && !RunBeforeCommit(connection_)) return false;
  if (!undone && !Run("RELEASE")) return false;
  active_ = false;
  End(!undone);
  return !undone;
}

void ScopedSavepoint::RollbackTo() {
  if (active_ && connection_->in_transaction()) Run("ROLLBACK TO");
}

bool ScopedSavepoint::Run(const char* command) {
  const StatementPtr statement = connection_->Prepare(std::string(command) + " '" + name_ + "'");
  return statement && statement->Run();
}

}  // namespace storage
