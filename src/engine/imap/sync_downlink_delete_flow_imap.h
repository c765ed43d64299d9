#pragma once

#include <cstdint>
#include <vector>

#include "engine/imap/sync_downlink_step_imap.h"
#include "protocol/imap/imap_results.h"
#include "storage/mail/mail_meta_provider.h"

namespace qx {

// Finds the stored mails of a whole mailbox that its IMAP server no longer has. They go here, too, or stay as backup.
class SyncDownlinkDeleteFlowIMAP final : public SyncDownlinkStepImap {
 public:
  using SyncDownlinkStepImap::SyncDownlinkStepImap;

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

}  // namespace qx
