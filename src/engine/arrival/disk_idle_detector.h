#pragma once

#include <optional>

namespace qx {

// Tells whether background work may use the disk: not while other programs keep it busy. The work itself makes it busy,
// too. So after some busy seconds it has to rest for one, which shows whose load it was.
class DiskIdleDetector {
 public:
  // Each second. percent: busy time of the disk, none: not known. worked: the background work ran meanwhile.
  void AddSample(std::optional<int> percent, bool worked);
  bool idle() const { return idle_; }

 private:
  static constexpr int kThreshold = 40, kQuietSeconds = 4, kBusySeconds = 10;

  bool idle_ = true, testing_ = false;
  int busy_ = 0, quiet_ = 0;  // seconds
};

}  // namespace qx
