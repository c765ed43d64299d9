/*
 * Shares one run of a downlink step among its callers, and turns a changed UID validity into a
 * rebinding of the mailbox. Run starts the work for the first caller, and Finish answers everyone
 * who has joined since. AnswerWithoutServer handles the accounts for which no comparison takes
 * place.
 */
#include "quorvane/flow/sync_downlink_step.h"

#include "protocol/base/error_code.h"
#include "quorvane/cache/accounts.h"
#include "quorvane/flow/flow_manager.h"
#include "quorvane/flow/rebind_mailbox_flow.h"

namespace qx {

void SyncDownlinkStep::Run(DoneCallback done) {
  callbacks_.push_back(std::move(done));
  if (callbacks_.size() == 1) Start();
}

void SyncDownlinkStep::FinishWithError(const shared::ErrorPtr& error) {
  if (mail::CodeOf(error) != mail::ErrorCode::UidValidityChanged) return Finish(error);
  // The outcome of the rebinding replaces the original error, so callers see success when it
  // worked.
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

// False means that done is untouched and the caller must go on; true means that it has been
// answered. Kinds other than webmail and IMAP are answered without an error.
bool AnswerWithoutServer(const entity::Mailbox& mailbox, const DoneCallback& done) {
  constexpr const char* kName = "qx::SyncDownlinkStep";
  constexpr uint8_t kWebmail = 1, kIMAP = 2;
  shared::ErrorPtr error;
  if (!cache::GetAccountMeta(mailbox.account_id)) {
    error = MakeNoAccountError(kName);
  } else if (mailbox.account_kind == kIMAP) {
    return false;
  } else if (mailbox.account_kind == kWebmail) {
    error = shared::MakeLogicError(0, kName, "Mails of this kind of account cannot be compared with the server's.");
  }
  if (done) done(error);
  return true;
}

}  // namespace qx
