#pragma once

#include <functional>
#include <utility>

#include "platform/base/weak.h"

namespace qx {

// First base of nearly every flow, that is of an object that does one job for the user in asynchronous steps. It lives
// on the UI thread, answers everybody who asked exactly once, and then tells its owner that it is done.
class MissionComplete {
 public:
  virtual ~MissionComplete() = default;
  MissionComplete() = default;
  MissionComplete(const MissionComplete&) = delete;
  MissionComplete& operator=(const MissionComplete&) = delete;

  // For the owner: FlowTable or DetachFlow.
  void SetCompletion(std::function<void()> completion) { completion_ = std::move(completion); }
  bool completed() const { return completed_; }

 protected:
  // The last step, after all answers. What weak_ has bound does nothing any more.
  void Complete() {
    if (std::exchange(completed_, true)) return;
    weak_.Invalidate();
    if (const auto completion = std::exchange(completion_, nullptr)) completion();
  }

  platform::WeakBinder weak_;  // for the replies to the flow's steps

 private:
  std::function<void()> completion_;
  bool completed_ = false;
};

// A flow whose work for the server can be hurried up when somebody more important waits for it.
class PriorFlow {
 public:
  virtual ~PriorFlow() = default;
  virtual bool RaisePriority(int priority) { return false; }  // false: nothing changed
};

}  // namespace qx
