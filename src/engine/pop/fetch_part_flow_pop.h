#pragma once

#include "engine/fetching/fetch_part_flow.h"

namespace qx {

// A POP3 mail was stored with its files.
class FetchPartFlowPOP final : public FetchPartFlow {
 public:
  using FetchPartFlow::FetchPartFlow;

 private:
  void DoFetchPart() override {
    FetchComplete("", shared::MakeLogicError(0, "qx::FetchPartFlowPOP", "The file of the attachment is gone."));
  }
};

}  // namespace qx
