#pragma once

#include <cstdint>

#include "engine/frame/detach_flow.h"
#include "model/lookup/flow_types.h"

namespace qx {

// Puts a saved draft, or a sent mail that the server has not kept, into its folder on the server: the work behind a
// queued change of type entity::kSaveDraft. Base of the flows of each protocol; POP3 and ActiveSync have none.
class SaveDraftFlow : public DetachFlow {
 public:
  SaveDraftFlow(int64_t account, int64_t mail, int priority)
      : account_id_(account), mail_id_(mail), priority_(priority) {}
  void SetCallback(DoneCallback callback) { callback_ = std::move(callback); }  // null: it is there, or not wanted
  virtual void Run() = 0;                                                       // once; keeps the flow until it ends

 protected:
  void FinishWith(const shared::ErrorPtr& error);

  const int64_t account_id_, mail_id_;
  const int priority_;

 private:
  DoneCallback callback_;
};

}  // namespace qx
