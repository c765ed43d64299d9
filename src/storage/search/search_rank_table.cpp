/*
 * Keeps a row with the time of receipt for a mail in the index. The row also tells whether the
 * mail is there at all: SearchStorage::Remove asks HasRank and deletes nothing without it, so row
 * and index entry must come and go together.
 */
#include "storage/search/search_rank_table.h"

#include "storage/base/connection.h"

namespace storage {

bool SearchRankTable::CreateTable() {
  return connection()->Execute("CREATE TABLE IF NOT EXISTS SearchRank(rowid INTEGER PRIMARY KEY, RecvTime INTEGER)");
}

// A new time needs RemoveRank first.
bool SearchRankTable::AddRank(int64_t mail_id, int64_t received_time) {
  const StatementUse statement = add_.Use([this] { return PrepareInsert({"rowid", "RecvTime"}, InsertMode::kIgnore); });
  return RunWith(statement.get(), mail_id, received_time);
}

bool SearchRankTable::HasRank(int64_t mail_id) {
  const StatementUse statement = has_.Use([this] { return PrepareSelectByKey({"rowid"}); });
  // False also if the statement fails, not just if there is no row.
  return statement && BindValues(statement.get(), 0, mail_id) && statement->Step();
}

bool SearchRankTable::RemoveRank(int64_t mail_id) {
  const StatementUse statement = remove_.Use([this] { return PrepareDeleteByKey(); });
  return RunWith(statement.get(), mail_id);
}

bool RegisterRankFunction(Connection2* connection) {
  // With -1 SQL may pass any number of arguments; without one the result is NULL.
  return connection->AddFunction("QXRank", -1, false,
                                 [](const std::vector<platform::sql::Value>& arguments, platform::sql::Value* result) {
                                   if (arguments.empty()) return result->SetNull();
                                   result->SetInt64(arguments.front().GetInt64());
                                 });
}

}  // namespace storage
