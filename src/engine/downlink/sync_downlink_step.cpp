#include "engine/downlink/sync_downlink_step.h"

#include "engine/frame/flow_manager.h"
#include "engine/imap/rebind_mailbox_flow.h"
#include "model/cache/accounts.h"
#include "protocol/base/error_code.h"

namespace qx {

void SyncDownlinkStep::Run(DoneCallback done) {
  callbacks_.push_back(std::move(done));
  if (callbacks_.size() == 1) Start();
}

void SyncDownlinkStep::FinishWithError(const shared::ErrorPtr& error) {
  if (mail::CodeOf(error) != mail::ErrorCode::UidValidityChanged) return Finish(error);
  FlowManager::GetInstance()->Get<RebindMailboxFlowScheduler>()->Run(
      mailbox_, priority(), weak_.Bind([this](const shared::ErrorPtr& rebound) { Finish(rebound); }));
}

void SyncDownlinkStep::Finish(const shared::ErrorPtr& error) {
  const std::vector<DoneCallback> callbacks = std::exchange(callbacks_, {});
  Complete();  // first: who is told may ask again
  for (const DoneCallback& callback : callbacks) {
    if (callback) callback(error);
  }
}

bool AnswerWithoutServer(const entity::Mailbox& mailbox, const DoneCallback& done) {
  constexpr const char* kName = "qx::SyncDownlinkStep";
  shared::ErrorPtr error;
  if (!cache::GetAccountMeta(mailbox.account_id)) {
    error = MakeNoAccountError(kName);
  } else if (mailbox.account_kind == entity::kImap) {
    return false;
  } else if (mailbox.account_kind == entity::kWebmail) {
    error = shared::MakeLogicError(0, kName, "Mails of this kind of account cannot be compared with the server's.");
  }
  if (done) done(error);
  return true;
}

}  // namespace qx
