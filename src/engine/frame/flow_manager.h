#pragma once

#include <memory>
#include <type_traits>
#include <typeindex>
#include <vector>

#include "engine/frame/flow_scheduler.h"
#include "model/notify/delegates.h"
#include "platform/base/exit_manager.h"

namespace qx {

// Owns the schedulers, one of each class. All work with mail starts here:
//   FlowManager::GetInstance()->Get<ListMailFlowScheduler>()->ListNew(…);
// A flow without end (LocalMailFlow) is asked for in the same way. UI thread.
class FlowManager final {
 public:
  static FlowManager* GetInstance() { return platform::Lazy<FlowManager>::Get(); }

  template <class T>
  T* Get() {
    using Scheduler = std::conditional_t<std::is_base_of_v<FlowScheduler, T>, T, FlowSchedulerWrapper<T>>;
    for (const Entry& entry : schedulers_) {
      if (entry.type == typeid(T)) return static_cast<Scheduler*>(entry.scheduler.get());
    }
    auto scheduler = std::make_unique<Scheduler>();
    T* const made = scheduler.get();
    schedulers_.push_back({typeid(T), std::move(scheduler)});
    return made;
  }

 private:
  friend class platform::Lazy<FlowManager>;
  struct Entry {
    std::type_index type;
    std::unique_ptr<FlowScheduler> scheduler;
  };
  FlowManager();
  ~FlowManager();

  std::vector<Entry> schedulers_;  // in the order in which they were first asked for
  notify::AccountNotificationDelegate account_events_;
};

}  // namespace qx
