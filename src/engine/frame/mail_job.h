#pragma once

#include <cstdint>
#include <memory>

#include "engine/frame/flow_scheduler.h"
#include "model/lookup/session_info.h"
#include "platform/base/weak.h"
#include "protocol/base/run_operation_proxy.h"

namespace qx {

// One operation on an account's server, outside of all flows. Call Run once, and keep the job until it has answered:
// destroyed earlier, it says nothing, and the operation still ends. UI thread.
template <mail::ServerKind kServer>
class MailJob {
 protected:
  explicit MailJob(int priority) : operations_(priority) {}

  // Null: the account is gone, or is of another kind, and the callback has heard it.
  template <class Operation>
  std::shared_ptr<Operation> MakeOperation(int64_t account, const typename Operation::Callback& callback) {
    const mail::SessionInfoPtr info = CreateReceivingSessionInfo(account);
    if (!info || info->kind() != kServer) {
      callback(MakeNoAccountError("qx::MailJob"), {});
      return nullptr;
    }
    auto operation = std::make_shared<Operation>(info, operations_.priority());
    operation->SetCallback(weak_.Bind(callback));
    return operation;
  }

  mail::RunOperationProxy operations_;

 private:
  platform::WeakBinder weak_;
};

}  // namespace qx
