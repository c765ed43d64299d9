#pragma once

#include <cstdint>
#include <memory>

#include "protocol/base/operation_manager.h"

namespace mail {

// Base of flows and jobs that run one operation at a time and may have to hurry it up.
class RunOperationProxy {
 public:
  explicit RunOperationProxy(int priority) : priority_(priority) {}
  virtual ~RunOperationProxy() = default;  // lets the operation finish; a flow that wants to stop it cancels it

  void RunOperation(AsyncMailOperationManager* manager, std::shared_ptr<MailOperation> operation) {
    manager_ = manager;
    operation_id_ = manager->Add(std::move(operation));
  }
  // Only upwards, only while an operation is there.
  bool RaisePriority(int priority) {
    if (!manager_ || priority <= priority_ || !manager_->RaisePriority(operation_id_, priority)) return false;
    priority_ = priority;
    return true;
  }
  int priority() const { return priority_; }

 private:
  int priority_;
  AsyncMailOperationManager* manager_ = nullptr;
  uint64_t operation_id_ = 0;
};

}  // namespace mail
