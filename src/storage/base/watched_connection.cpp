/*
 * Compares the damage state before and after the base handles an error, and marks only a change.
 */
#include "storage/base/watched_connection.h"

#include "storage/base/damaged_databases.h"

namespace storage {

void WatchedConnection::OnError(int code, const std::string& sql) {
  const bool was_damaged = is_damaged();
  Connection2::OnError(code, sql);
  if (is_damaged() && !was_damaged) MarkForRescue(path_);
}

}  // namespace storage
