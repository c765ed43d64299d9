#pragma once

#include <memory>
#include <string>

#include "engine/exchange/exchange_command.h"
#include "engine/sending/send_mail_flow.h"

namespace qx {

// The server gets the whole message, finds the recipients in its header, and files a copy among the sent mails.
class SendMailFlowActiveSync final : public SendMailFlow {
 public:
  using SendMailFlow::SendMailFlow;
  void Run() override;

 private:
  void DidWriteMessage(const std::shared_ptr<const std::string>& message);
  void DidSend(const shared::ErrorPtr& error);
  void ListSentMails() const;

  ExchangeCommand command_;
};

}  // namespace qx
