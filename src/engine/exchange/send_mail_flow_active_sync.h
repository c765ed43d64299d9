#pragma once

#include <memory>
#include <string>
#include <vector>

#include "engine/exchange/exchange_command.h"
#include "engine/sending/send_mail_flow.h"

namespace mail {
class ReachedRecipients;
}

namespace qx {

// The server gets the whole message, finds the recipients in its header, and files a copy among the sent mails. Where
// each recipient is to see only himself, each gets a message of his own, and the first of them is filed.
class SendMailFlowActiveSync final : public SendMailFlow {
 public:
  using SendMailFlow::SendMailFlow;
  void Run() override;

 private:
  struct Separate {
    std::shared_ptr<mail::ReachedRecipients> reached;
    std::vector<std::string> recipients;  // whom it has yet to reach
    size_t all = 0;
  };

  // The steps, in the order in which they run; from the second to the fifth for each recipient, when there are messages
  // for each.
  void DoFindRecipients();
  void DoWriteMessage();
  void DidWriteMessage(const std::shared_ptr<const std::string>& message);
  void DidSend(const shared::ErrorPtr& error);
  void DidReach();
  void DidSendAll();
  void ListSentMails() const;

  bool IsSeparate() const { return separate_.all > 0; }

  Separate separate_;
  ExchangeCommand command_;
};

}  // namespace qx
