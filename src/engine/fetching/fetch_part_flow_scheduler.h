#pragma once

#include <cstdint>

#include "engine/fetching/fetch_part_flow.h"
#include "engine/frame/flow_scheduler.h"
#include "engine/frame/flow_table.h"

namespace qx {

// Downloads attachments, each once at a time: who asks for one that is on its way waits with the others.
class FetchPartFlowScheduler final : public FlowScheduler {
 public:
  void FetchAttachment(const AttachmentKey& key, int priority, DoneCallback done);
  int64_t GetProgress(const AttachmentKey& key) const;  // bytes so far; -1: none runs
  void Cancel(const AttachmentKey& key);                // who waits gets an error
  void OnAccountEvent(const entity::AccountMeta& account) override;

 private:
  FlowTable<AttachmentKey, FetchPartFlow> flows_;
};

}  // namespace qx
