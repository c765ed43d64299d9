#pragma once

#include <cstdint>

#include "storage/base/table.h"

namespace storage {

// When each mail of the index was received: the order of what is found. Its rows have the numbers of the index.
class SearchRankTable final : public SchemaTable {
 public:
  explicit SearchRankTable(Connection2* connection) : SchemaTable(connection, "SearchRank", "rowid") {}
  bool CreateTable() override;
  bool AddRank(int64_t mail_id, int64_t received_time);  // a row that is there stays as it is
  bool HasRank(int64_t mail_id);
  bool RemoveRank(int64_t mail_id);

 private:
  KeptStatement add_, has_, remove_;
};

// Makes QXRank(x, …) known to SQL: x as a number.
bool RegisterRankFunction(Connection2* connection);

}  // namespace storage
