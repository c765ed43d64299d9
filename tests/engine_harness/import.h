#pragma once

#include <limits>
#include <string>

namespace test {

class Client;

// Takes over the folder of the earlier client, or goes on with what was interrupted, until that ends, or has reported
// its progress so often. "": no error. A ClientProcess tells a step for each report.
std::string RunImport(Client* client, const std::string& folder, int reports = std::numeric_limits<int>::max());

}  // namespace test
