#pragma once

#include <cstdint>

#include "engine/fetching/fetch_mail_flow_common.h"
#include "engine/frame/flow_scheduler.h"
#include "engine/frame/flow_table.h"
#include "entity/mail_address.h"

namespace qx {

// Fetches mails, each once at a time, whatever is wanted of it.
class FetchMailFlowScheduler final : public FlowScheduler {
 public:
  void Fetch(const entity::AccountKey& account, int64_t mail, bool content_only, int priority,
             FetchMailCallbacks callbacks);
  void OnAccountEvent(const entity::AccountMeta& account) override;

 private:
  FlowTable<entity::MailKey, FetchMailFlowCommon> flows_;
};

}  // namespace qx
