#pragma once

#include <vector>

#include "engine/frame/mission_complete.h"
#include "entity/mailbox.h"
#include "model/lookup/flow_types.h"
#include "protocol/base/run_operation_proxy.h"

namespace qx {

// Base of the flows that compare the stored mails of one mailbox with those on its server. Who asks while one runs is
// answered with the others.
class SyncDownlinkStep : public MissionComplete, public mail::RunOperationProxy {
 public:
  SyncDownlinkStep(const entity::Mailbox& mailbox, int priority) : RunOperationProxy(priority), mailbox_(mailbox) {}
  void Run(DoneCallback done);
  void Abort(const shared::ErrorPtr& error) { Finish(error); }

 protected:
  virtual void Start() = 0;
  void FinishWithError(const shared::ErrorPtr& error);  // of the server. A rebuilt mailbox is bound anew first
  void Finish(const shared::ErrorPtr& error);

  const entity::Mailbox mailbox_;

 private:
  std::vector<DoneCallback> callbacks_;
};

// For requests that need no flow: of POP3 and ActiveSync accounts, whose listing brings all that the server has to
// tell; and those that cannot be served. True: this one was answered.
bool AnswerWithoutServer(const entity::Mailbox& mailbox, const DoneCallback& done);

}  // namespace qx
