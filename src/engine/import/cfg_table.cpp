/*
 * Reads and changes tables of names and values in the old SQLite files. Reading goes through
 * OpenOldDatabase, which tries read-only access first, while writing opens the existing file
 * directly. Both use a connection of their own for each call, so nothing is kept in between.
 */
#include "engine/import/cfg_table.h"

#include "platform/base/log.h"
#include "platform/sql/connection.h"

namespace migration {

using platform::sql::Connection;

bool OpenOldDatabase(const std::string& file, Connection* connection) {
  // A file that was being written when its client died can only be read once that was undone, which changes it.
  for (const Connection::Mode mode : {Connection::kReadOnly, Connection::kExisting}) {
    if (!connection->Open(file, mode)) continue;
    // SQLite does not read the file on opening, so it takes a query to show that this is a
    // readable database.
    const auto tables = connection->Prepare("SELECT COUNT(*) FROM sqlite_master");
    if (tables && tables->Step()) return true;
  }
  return false;
}

CfgTable ReadCfgTable(const std::string& file, const std::string& table) {
  CfgTable values;
  Connection connection;
  if (!OpenOldDatabase(file, &connection)) {
    LOG(ERROR) << "Could not open cfg table: " << file;
    return values;
  }
  // Without such a table there is no statement and the result is empty. If a name occurs twice,
  // the later row wins.
  const auto rows = connection.Prepare("SELECT name,value FROM \"" + table + "\"");
  while (rows && rows->Step()) values[std::string(rows->GetText(0))] = rows->GetText(1);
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
  // A name without a row changes nothing and is no failure.
  for (const auto& [name, value] : values) {
    if (!update->BindText(0, value) || !update->BindText(1, name) || !update->Run()) return false;
    // SQLite takes no new values for a statement that has run until it is reset.
    update->Reset();
  }
  return true;
}

}  // namespace migration
