/*
 * Reads the flags of an IMAP message as marks and ends a failed step, which first binds the
 * mailbox anew when its UIDVALIDITY has changed.
 */
#include "engine/imap/sync_downlink_step_imap.h"

#include "engine/frame/flow_manager.h"
#include "engine/imap/rebind_mailbox_flow.h"
#include "protocol/base/error_code.h"
#include "protocol/imap/imap_folder.h"

namespace qx {

MailMarks ReadMarks(const mail::IMAPMessage& message) {
  // The first mark is the negation of kSeen, the other two follow their flags.
  return {!(message.flags & mail::kSeen), (message.flags & mail::kFlagged) != 0,
          (message.flags & mail::kAnswered) != 0};
}

void SyncDownlinkStepImap::FinishWithError(const shared::ErrorPtr& error) {
  if (mail::CodeOf(error) != mail::ErrorCode::UidValidityChanged) return Finish(error);
  FlowManager::GetInstance()->Get<RebindMailboxFlowScheduler>()->Run(
      mailbox_, operations_.priority(), weak_.Bind([this](const shared::ErrorPtr& rebound) { Finish(rebound); }));
}

}  // namespace qx
