#pragma once

#include <cstdint>
#include <vector>

#include "engine/downlink/sync_downlink_step.h"
#include "engine/frame/flow_scheduler.h"
#include "engine/frame/flow_table.h"
#include "protocol/imap/imap_results.h"
#include "storage/mail/mail_meta_provider.h"

namespace qx {

// Finds the stored mails of a whole mailbox that its IMAP server no longer has. They go here, too, or stay as backup.
class SyncDownlinkDeleteFlowIMAP final : public SyncDownlinkStep {
 public:
  using SyncDownlinkStep::SyncDownlinkStep;

 private:
  struct LocalUIDs {
    bool known = false;
    uint32_t uid_validity = 0;
    std::vector<storage::UidEntry> entries;  // the lowest first
  };
  static LocalUIDs GetAllLocalUIDs(const entity::Mailbox& mailbox);  // QX_DB

  // The steps, in the order in which they run.
  void Start() override;
  void FetchUIDs();
  void DidFetchUIDs(const shared::ErrorPtr& error, const mail::UidResult& messages);

  LocalUIDs local_;
};

// One at a time for each mailbox. POP3 and ActiveSync servers tell this otherwise: success at once.
class SyncDownlinkDeleteFlowScheduler final : public FlowScheduler {
 public:
  void Start(const entity::Mailbox& mailbox, int priority, DoneCallback done);
  void OnAccountEvent(const entity::AccountMeta& account) override;

 private:
  FlowTable<MailboxKey, SyncDownlinkStep> flows_;
};

}  // namespace qx
