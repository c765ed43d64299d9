#include "engine/frame/flow_manager.h"

namespace qx {

FlowManager::FlowManager() {
  account_events_.OnAccountRemoved = [this](const entity::AccountMeta& account) {
    // By index: whoever hears of it may ask for a further scheduler.
    for (size_t index = 0; index < schedulers_.size(); ++index) schedulers_[index].scheduler->OnAccountEvent(account);
  };
}

FlowManager::~FlowManager() {
  while (!schedulers_.empty()) schedulers_.pop_back();
}

}  // namespace qx
