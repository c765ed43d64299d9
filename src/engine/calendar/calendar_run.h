#pragma once

#include <cstdint>
#include <functional>
#include <vector>

#include "engine/frame/mission_complete.h"
#include "shared/error.h"

namespace qx {

using SyncCalendarCallback = std::function<void(const shared::ErrorPtr& error)>;  // null: it worked

// One synchronisation of the calendars of one account. When it ends everybody hears of it who shows events or makes
// them ring.
class CalendarRun : public MissionComplete {
 public:
  explicit CalendarRun(int64_t account) : account_(account) {}
  void AddCallback(SyncCalendarCallback callback) { callbacks_.push_back(std::move(callback)); }
  virtual void Start() = 0;
  void Abort(const shared::ErrorPtr& error) { Finish(error); }

 protected:
  void Finish(const shared::ErrorPtr& error);

  const int64_t account_;

 private:
  std::vector<SyncCalendarCallback> callbacks_;
};

}  // namespace qx
