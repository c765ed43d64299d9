/*
 * Lets two helper programs do the work through the shell: one writes the old data, the other
 * compares it with a stored description.
 */
#include "tests/peers/old_client.h"

#include <gtest/gtest.h>

#include "tests/peers/server_process.h"

namespace test {

OldClient::OldClient(const std::string& options) {
  EXPECT_EQ(system((FindPeer("old_client/make") + " " + folder() + " " + options).c_str()), 0);
}

std::string OldClient::FindDifferences(const std::string& stored) const {
  WriteText(folder_ / "stored.json", stored);
  const std::string result = folder_ / "differences";
  // Differences are no failure here: the program has to exit with 0 either way, and its output
  // tells what it found.
  EXPECT_EQ(
      system((FindPeer("old_client/compare") + " " + folder() + ".json " + folder_ / "stored.json" + " >" + result)
                 .c_str()),
      0);
  return ReadText(result);
}

}  // namespace test
