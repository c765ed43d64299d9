#include "engine/import/cfg_table.h"

#include "platform/base/log.h"
#include "platform/sql/connection.h"
#include "shared/text.h"

namespace migration {
namespace {

using platform::sql::Connection;

// False: the rows could not be read to their end.
bool ReadRows(const std::string& file, Connection::Mode mode, const std::string& table, CfgTable* values) {
  values->clear();
  Connection connection;
  if (!connection.Open(file, mode)) return false;
  const auto rows = connection.Prepare("SELECT name,value FROM \"" + table + "\"");
  if (!rows) return false;
  while (rows->Step()) (*values)[std::string(rows->GetText(0))] = rows->GetText(1);
  return rows->ok();
}

}  // namespace

CfgTable ReadCfgTable(const std::string& file, const std::string& table) {
  CfgTable values;
  // A file that was being written when its client died can only be read once that was undone, which changes it.
  if (!ReadRows(file, Connection::kReadOnly, table, &values) &&
      !ReadRows(file, Connection::kExisting, table, &values)) {
    LOG(ERROR) << "Could not open cfg table: " << file;
  }
  return values;
}

bool WriteCfgTable(const std::string& file, const std::string& table, const CfgTable& values) {
  Connection connection;
  if (!connection.Open(file, Connection::kExisting)) {
    LOG(ERROR) << "Could not open cfg table: " << file;
    return false;
  }
  const auto update = connection.Prepare("UPDATE \"" + table + "\" SET value=? WHERE name=?");
  if (!update) return false;
  for (const auto& [name, value] : values) {
    if (!update->BindText(0, value) || !update->BindText(1, name) || !update->Run()) return false;
    update->Reset();
  }
  return true;
}

}  // namespace migration
