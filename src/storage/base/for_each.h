#pragma once

#include <algorithm>

#include "storage/base/connection.h"
#include "storage/base/statement_values.h"

namespace storage {

// Uses one statement for each item, in one savepoint: run(item) binds and steps. The first false ends it, and what was
// written is undone. False also for a null statement.
template <class Items, class Run>
bool ForEachInSavepoint(Connection2* connection, Statement* statement, const Items& items, Run run) {
  return statement && connection->RunInSavepoint([&] {
    return std::ranges::all_of(items, [&](const auto& item) {
      statement->Reset();
      return run(item);
    });
  });
}

}  // namespace storage
