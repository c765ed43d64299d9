#pragma once

#include <string>
#include <vector>

namespace storage {

// A database that could not be read and was replaced by an empty one.
struct DamagedDatabase {
  std::string name;     // "app.db" …
  std::string kept_as;  // the path of the old file
};

// Any thread.
void NoteDamagedDatabase(DamagedDatabase database);
std::vector<DamagedDatabase> TakeDamagedDatabases();  // those noted since the last call

}  // namespace storage
