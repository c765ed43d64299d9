#pragma once

#include <map>
#include <string>

namespace platform::sql {
class Connection;
}

// The settings of the earlier product: small SQLite files with a table of names and values.
namespace migration {

using CfgTable = std::map<std::string, std::string>;

inline constexpr char kConfigTable[] = "config";

// To read any of its databases. False: it cannot be read.
bool OpenOldDatabase(const std::string& file, platform::sql::Connection* connection);

// Empty for a file that cannot be read.
CfgTable ReadCfgTable(const std::string& file, const std::string& table = kConfigTable);
// Changes the rows that there are; adds none. False: a statement failed.
bool WriteCfgTable(const std::string& file, const std::string& table, const CfgTable& values);

}  // namespace migration
