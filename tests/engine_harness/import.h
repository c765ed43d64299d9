#pragma once

#include <limits>
#include <string>

#include "engine/import/migration.h"

namespace test {

class Client;

// Takes over the folder of the earlier client, or goes on with what was interrupted, until that ends, or has reported
// its progress so often. "": no error. A ClientProcess tells a step for each report.
std::string RunImport(Client* client, const std::string& folder, int reports = std::numeric_limits<int>::max());

// From this folder, "" for what was interrupted, until the client may start another one. Null: it went well.
shared::ErrorPtr RunImport(const std::string& folder, migration::MigrationEvents events);

}  // namespace test
