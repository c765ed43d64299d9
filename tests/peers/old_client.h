#pragma once

#include <string>

#include "tests/support/test_support.h"

namespace test {

// The data folder of Zephyrine, the earlier client, as tests/peers/old_client/make writes it.
class OldClient {
 public:
  explicit OldClient(const std::string& options = "");  // of that program
  std::string folder() const { return folder_ / "Zephyrine"; }
  // What a client (DescribeStoredData) lacks of it, or has twice or otherwise: a line for each. "": nothing.
  std::string FindDifferences(const std::string& stored) const;

 private:
  const TemporaryFolder folder_;
};

}  // namespace test
