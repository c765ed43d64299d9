#include "engine/exchange/send_mail_flow_active_sync.h"

#include "engine/frame/flow_scheduler.h"
#include "engine/listing/mail_list_service.h"
#include "model/lookup/mailbox_cache_util.h"
#include "platform/sockets/network_monitor.h"
#include "protocol/base/error_code.h"
#include "protocol/exchange/mail_commands.h"
#include "protocol/mime/message_builder.h"
#include "shared/thread_manager.h"

namespace qx {

void SendMailFlowActiveSync::Run() {
  Progress(0);
  if (platform::GetConnectionType() == platform::ConnectionType::kNone) {
    return Finish(mail::MakeMailError(kNeverSentDomain, mail::ErrorCode::Connection));
  }
  const auto write = [mail = mail_] {
    auto text = std::make_shared<std::string>();
    mime::MessageBuilder(*mail).Write(text.get());
    return std::shared_ptr<const std::string>(text);
  };
  const bool posted = shared::PostTaskForResult(
      shared::QX_FILE, write,
      weak_.Bind([this](const std::shared_ptr<const std::string>& message) { DidWriteMessage(message); }));
  if (!posted) Finish(MakeNoAccountError("qx::SendMailFlowActiveSync"));
}

void SendMailFlowActiveSync::DidWriteMessage(const std::shared_ptr<const std::string>& message) {
  if (message->empty()) return Finish(shared::MakeLogicError(0, "Logical", "Build message error."));
  as::SendEmailRequestSerializer command;
  command.mime = message;
  command_.Run(mail_->meta->account_id, std::move(command),
               weak_.Bind([this](const std::shared_ptr<as::SendEmailResponse>&, const shared::ErrorPtr& error) {
                 DidSend(error);
               }));
}

void SendMailFlowActiveSync::DidSend(const shared::ErrorPtr& error) {
  if (error) return FinishSending(error);
  Progress(100);
  const auto record = [taken = taken_callback] {
    if (taken) taken();
  };
  const auto finish = [this] {
    ListSentMails();
    Finish(nullptr);
  };
  if (!shared::PostTaskAndReply(shared::QX_DB, record, weak_.Bind(finish))) finish();
}

// There it gets the id of the server's copy.
void SendMailFlowActiveSync::ListSentMails() const {
  const entity::Mailbox sent = cache::GetMailboxByType(mail_->meta->account_id, entity::kSent);
  if (!sent.Id.empty()) ListNewMails(sent, {}, kAllMails, 1, {});
}

}  // namespace qx
