#pragma once

#include "engine/fetching/fetch_whole_mail_flow.h"
#include "engine/pop/fetch_message_flow_pop.h"

namespace qx {

// A POP3 mail is stored whole when it is listed. Only one whose texts are lost is fetched once more.
class FetchMailFlowPOP final : public FetchWholeMailFlow {
 public:
  using FetchWholeMailFlow::FetchWholeMailFlow;

 private:
  void FetchFromServer() override {
    if (mail_->contents.empty() && mail_->meta->BelongsToServer()) return DoFetchMessage();
    NotifyContentFetched(nullptr);
    Finish();
  }
  void DoFetchMessage() override {
    std::make_shared<FetchMessageFlowPop>(entity::MailKey{account_id(), mail_id()}, priority())
        ->Fetch(weak_.Bind([this](const shared::ErrorPtr& error, const FetchedMessage& message) {
          DidFetchMessage(error, message.text);
        }));
  }
};

}  // namespace qx
