#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>

namespace platform {

// Busy time of the busiest disk since the last call of this object, in percent; none: cannot be known here. Treat that
// as idle, or work that waits for a quiet disk never begins.
class DiskActivity {
 public:
  DiskActivity();
  std::optional<int> Sample();

  static void HideForTests();  // from now on no sample knows anything: the disk is busy with the tests beside this one

 private:
  std::map<std::string, int64_t> busy_ms_;  // since the machine's start, by disk
  int64_t sampled_ = 0;
};

}  // namespace platform
