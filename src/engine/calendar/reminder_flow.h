#pragma once

#include <cstdint>
#include <set>
#include <vector>

#include "entity/ical.h"
#include "platform/base/timer.h"
#include "platform/base/weak.h"

namespace qx {

// Makes reminders ring. Their times are worked out for some weeks ahead and stored as alerts; the flow tells
// notify::CalendarNotification of those that are due, and waits for the next. It has no end: FlowManager::Get gives it.
// UI thread.
class ReminderFlow {
 public:
  // After every change of events or alerts: tells what is due now. A reminder rings until the user closes it; one that
  // came while nobody could hear it rings late, unless its event is over.
  void Start();
  // Those of the next weeks when the stored ones run out soon, and then again every few days. anew: all of them,
  // because the clock or the zone was set, or the computer has slept.
  void GenerateAlerts(bool anew);

 private:
  struct Due {
    std::vector<ical::Alert> alerts;
    int64_t seconds_to_next = 0;
  };
  void DidReadDueAlerts(const Due& due);

  platform::Timer alert_timer_, generation_timer_;
  std::set<int64_t> told_;  // alerts of this run
  platform::WeakBinder weak_;
};

}  // namespace qx
