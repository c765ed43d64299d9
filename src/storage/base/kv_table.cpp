/*
 * Stores settings as rows of key and value, through one kept statement each for reading, writing
 * and deleting. PrepareKeyed binds the key at 0; a writer then binds the value at 1 and runs.
 */
#include "storage/base/kv_table.h"

#include "storage/base/connection.h"

namespace storage {

bool KVTable::CreateTable() {
  // A TEXT column turns numbers into text, 7 into "7", but keeps a blob as it is.
  return connection()->Execute("CREATE TABLE IF NOT EXISTS " + name() +
                               " (Key TEXT PRIMARY KEY, Value TEXT) WITHOUT ROWID");
}

bool KVTable::SetBlob(std::string_view key, std::string_view data) {
  const StatementUse statement = PrepareKeyed(kUpsert, key);
  return statement && statement->BindBlob(1, data) && statement->Run();
}

bool KVTable::Remove(std::string_view key) {
  const StatementUse statement = PrepareKeyed(kDelete, key);
  return statement && statement->Run();
}

StatementUse KVTable::PrepareKeyed(Which which, std::string_view key) {
  StatementUse statement = statements_[which].Use([&] {
    if (which == kSelect) return PrepareSelectByKey({"Value"});
    // Key stands first, so that it has index 0 here as in the other two statements.
    if (which == kUpsert) return PrepareInsert({"Key", "Value"}, InsertMode::kReplace);
    return PrepareDeleteByKey();
  });
  // Null here too, so callers need one check for both failures.
  if (statement && !statement->BindText(0, key)) return nullptr;
  return statement;
}

}  // namespace storage
