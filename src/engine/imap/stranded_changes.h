#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <map>
#include <string>

#include "model/lookup/flow_types.h"
#include "platform/base/weak.h"

namespace qx {

// A queued change whose mail has no UID waits for the move, upload or listing that brings it. When folders are renamed
// or rebuilt meanwhile, none of them may come, and the change would stay for ever and keep its mail from following the
// server. This seeks such mails in their mailbox, and gives up the changes of those that are not there. One for each
// account; UI thread.
class StrandedChanges {
 public:
  StrandedChanges(int64_t account, int priority) : account_(account), priority_(priority) {}

  // `settled` runs for each mailbox in which that has worked, so not at all when nothing is stranded.
  void Settle(const std::function<void()>& settled);

 private:
  using Clock = std::chrono::steady_clock;
  struct Search {
    bool running = false;
    int failures = 0;
    Clock::time_point not_before;
  };

  bool MaySearch(const std::string& mailbox) const;
  DoneCallback BeginSearch(const std::string& mailbox, const std::function<void()>& settled);
  void DidFail(const std::string& mailbox, const shared::ErrorPtr& error);

  const int64_t account_;
  const int priority_;
  std::map<std::string, Search> searches_;  // by mailbox: those that run or have failed
  platform::WeakBinder weak_;
};

}  // namespace qx
