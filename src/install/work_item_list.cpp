#include "install/work_item.h"
#include "platform/base/log.h"

namespace installer {
namespace {

class CallbackWorkItem final : public WorkItem {
 public:
  explicit CallbackWorkItem(std::function<bool(CallbackPhase)> callback) : callback_(std::move(callback)) {}
  bool Do() override { return callback_(kDo); }
  void Rollback() override { callback_(kRollback); }

 private:
  const std::function<bool(CallbackPhase)> callback_;
};

}  // namespace

WorkItem::Pointer WorkItem::CreateCallback(std::function<bool(CallbackPhase)> callback) {
  return std::make_unique<CallbackWorkItem>(std::move(callback));
}

WorkItem* WorkItemList::AddWorkItem(Pointer item) {
  items_.push_back(std::move(item));
  return items_.back().get();
}

bool WorkItemList::Do() {
  if (status_ != kAdding) return false;
  status_ = kExecuted;
  while (executed_ < items_.size()) {
    WorkItem& item = *items_[executed_++];
    if (item.Do()) continue;
    LOG(ERROR) << "item execution failed " << item.log_message();
    return false;
  }
  VLOG(1) << "list execution succeeded";
  return true;
}

void WorkItemList::Rollback() {
  if (status_ != kExecuted) return;
  while (executed_ > 0) items_[--executed_]->Rollback();
  status_ = kRolledBack;
}

}  // namespace installer
