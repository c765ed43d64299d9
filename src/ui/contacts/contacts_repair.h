#pragma once

#include <functional>

#include "platform/base/exit_manager.h"
#include "platform/base/weak.h"

namespace ui {

// Reads the cards again that an earlier version stored without their names and addresses. Once in a run of the program;
// the contacts page offers it while it is pending. UI thread.
class ContactsRepair {
 public:
  static ContactsRepair* GetInstance() { return platform::Lazy<ContactsRepair>::Get(); }

  void Prepare(std::function<void()> pending = {});  // calls back when there are such cards
  void SetPending() { state_ = kPending; }
  bool IsPending() const { return state_ == kPending; }
  bool IsRunning() const { return state_ == kRunning; }
  void DoRepair(std::function<void()> done);  // nothing unless it is pending

 private:
  enum State { kNotNeeded, kPending, kRunning, kFinished };
  void Repair();

  State state_ = kNotNeeded;
  std::function<void()> done_;
  platform::WeakBinder weak_;
};

}  // namespace ui
