/*
 * Declares the flow that fetches a single attachment over IMAP and can be cancelled or raised in
 * priority while it runs.
 */
#pragma once

#include <memory>

#include "engine/fetching/fetch_part_flow.h"
#include "protocol/base/run_operation_proxy.h"
#include "protocol/imap/imap_operations.h"

namespace qx {

class FetchPartFlowIMAP final : public FetchPartFlow {
 public:
  FetchPartFlowIMAP(const AttachmentKey& key, int priority) : FetchPartFlow(key), operations_(priority) {}
  ~FetchPartFlowIMAP() override;
  void Cancel() override;
  bool RaisePriority(int priority) override { return operations_.RaisePriority(priority); }

 private:
  void DoFetchPart() override;
  void DidFetchPart(const shared::ErrorPtr& error, const mail::ContentResult& part);
  void Seek();  // the UID of the mail, once; then from the beginning

  mail::RunOperationProxy operations_;
  // Set from the start of a fetch until its answer or Cancel, and null otherwise.
  std::shared_ptr<mail::IMAPFetchContentOperation> operation_;
  bool sought_ = false;
};

}  // namespace qx
