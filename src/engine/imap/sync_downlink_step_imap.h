/*
 * Base of the downlink steps that ask an IMAP server: it holds their operations with one priority,
 * which can still be raised, and ends them when the server reports an error.
 */
#pragma once

#include "engine/downlink/sync_downlink_step.h"
#include "engine/server_ids/mail_marks.h"
#include "protocol/base/run_operation_proxy.h"
#include "protocol/imap/imap_message.h"

namespace qx {

MailMarks ReadMarks(const mail::IMAPMessage& message);

class SyncDownlinkStepImap : public SyncDownlinkStep {
 public:
  SyncDownlinkStepImap(const entity::Mailbox& mailbox, int priority)
      : SyncDownlinkStep(mailbox), operations_(priority) {}
  bool RaisePriority(int priority) override { return operations_.RaisePriority(priority); }

 protected:
  void FinishWithError(const shared::ErrorPtr& error);  // of the server. A rebuilt mailbox is bound anew first

  mail::RunOperationProxy operations_;
};

}  // namespace qx
