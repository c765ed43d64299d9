#pragma once

#include <string>
#include <string_view>

#include "storage/base/table.h"

namespace storage {

// Settings by name. Numbers and texts are stored as such; Get reads them as the wanted type.
class KVTable final : public SchemaTable {
 public:
  KVTable(Connection2* connection, std::string name) : SchemaTable(connection, std::move(name), "Key") {}
  bool CreateTable() override;

  // False, and `value` as it was: no such key.
  template <class T>
  bool Get(std::string_view key, T* value) {
    const StatementUse statement = PrepareKeyed(kSelect, key);
    return ReadFirstValue(statement.get(), value);
  }
  template <class T>
  bool Set(std::string_view key, const T& value) {
    const StatementUse statement = PrepareKeyed(kUpsert, key);
    return statement && BindValue(statement.get(), 1, value) && statement->Run();
  }
  bool SetBlob(std::string_view key, std::string_view data);
  bool Remove(std::string_view key);

 private:
  enum Which { kSelect, kUpsert, kDelete };
  StatementUse PrepareKeyed(Which which, std::string_view key);  // with the key bound; null

  KeptStatement statements_[3];
};

}  // namespace storage
