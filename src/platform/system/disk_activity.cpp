/*
 * Measures how busy the disks are from the difference between two readings of the kernel's
 * counters. The constructor takes the first reading, so that the first call from outside has
 * something to compare with. The switch for tests holds for all objects of the process.
 */
#include "platform/system/disk_activity.h"

#include <atomic>
#include <sstream>

#include "platform/base/time.h"
#include "platform/files/files.h"

namespace platform {
namespace {

std::atomic<bool> hidden = false;

// Milliseconds in which each whole disk was busy. Partitions and disks that only lead to others are left out.
std::map<std::string, int64_t> ReadBusyTimes() {
  std::map<std::string, int64_t> times;
  std::istringstream lines(ReadFile("/proc/diskstats", 1 << 20).value_or(""));
  for (std::string line; std::getline(lines, line);) {
    std::istringstream fields(line);
    std::string name, skipped;
    int64_t busy = 0;
    fields >> skipped >> skipped >> name;
    // Nine numbers stand between the name and the busy time.
    for (int i = 0; i < 9; ++i) fields >> skipped;
    if (fields >> busy && PathExists("/sys/block/" + name + "/device")) times[name] = busy;
  }
  return times;
}

}  // namespace

DiskActivity::DiskActivity() {
  Sample();
}

void DiskActivity::HideForTests() {
  hidden = true;
}

std::optional<int> DiskActivity::Sample() {
  if (hidden) return {};
  const int64_t now = TicksMs(), passed = now - sampled_;
  std::map<std::string, int64_t> times = ReadBusyTimes();
  int64_t busiest = -1;
  for (const auto& [name, busy] : times) {
    if (const auto before = busy_ms_.find(name); before != busy_ms_.end()) {
      busiest = std::max(busiest, busy - before->second);
    }
  }
  // Too soon to divide by the time passed. The old reading stays, so the next call covers the
  // whole span.
  if (busiest >= 0 && passed <= 0) return {};
  busy_ms_ = std::move(times);
  sampled_ = now;
  if (busiest < 0) return {};
  // 150 ms busy out of 600 give 25. Counters and clock are not read at the same instant, hence the
  // limit.
  return static_cast<int>(std::min<int64_t>(100, busiest * 100 / passed));
}

}  // namespace platform
