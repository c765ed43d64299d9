#pragma once

#include "engine/fetching/fetch_mail_flow_common.h"

namespace qx {

// A POP3 mail is stored whole when it is listed.
class FetchMailFlowPOP final : public FetchMailFlowCommon {
 public:
  using FetchMailFlowCommon::FetchMailFlowCommon;

 private:
  void FetchFromServer() override {
    NotifyContentFetched(nullptr);
    Finish();
  }
};

}  // namespace qx
