#include "engine/arrival/disk_idle_detector.h"

namespace qx {

void DiskIdleDetector::AddSample(std::optional<int> percent, bool worked) {
  const bool is_busy = percent.value_or(0) >= kThreshold;
  if (idle_) {
    busy_ += is_busy;
    if (busy_ <= kBusySeconds) return;
    idle_ = false;
    testing_ = true;
    quiet_ = 0;
  } else if (!worked) {  // what had begun before the rest has ended
    quiet_ = is_busy ? 0 : quiet_ + 1;
    idle_ = quiet_ >= (testing_ ? 1 : kQuietSeconds);
    testing_ = false;
  }
  if (idle_) busy_ = 0;
}

}  // namespace qx
