/*
 * Writes a mail as MIME text and sends it through an ActiveSync server, once for everybody or once
 * for each recipient. Recipients are gathered on a worker and the text is built on QX_FILE;
 * results come back through weak_, so a flow that has gone gets none. With separate messages the
 * front of separate_.recipients is the one being served, and DidReach takes it off before the next
 * round. At the end the store is told and a listing of the sent folder is started.
 */
#include "engine/exchange/send_mail_flow_active_sync.h"

#include "engine/frame/flow_scheduler.h"
#include "engine/listing/mail_list_service.h"
#include "model/lookup/mailbox_cache_util.h"
#include "platform/base/worker_pool.h"
#include "protocol/exchange/mail_commands.h"
#include "protocol/mime/message_builder.h"
#include "protocol/smtp/reached_recipients.h"
#include "shared/thread_manager.h"

namespace qx {
namespace {

constexpr const char* kName = "qx::SendMailFlowActiveSync";

}  // namespace

void SendMailFlowActiveSync::Run() {
  Progress(0);
  if (FinishOffline()) return;
  mail_->meta->ShowOneRcpt ? DoFindRecipients() : DoWriteMessage();
}

void SendMailFlowActiveSync::DoFindRecipients() {
  const auto find = [mail = mail_] {
    Separate separate{.reached = std::make_shared<mail::ReachedRecipients>(*mail),
                      .recipients = mail::CollectRecipients(mail.get())};
    std::erase(separate.recipients, "");
    // Counted before those already reached are taken out: IsSeparate, the progress and the choice
    // of the filed message depend on the full number.
    separate.all = separate.recipients.size();
    std::erase_if(separate.recipients,
                  [&](const std::string& recipient) { return separate.reached->Contains(recipient); });
    return separate;
  };
  const bool posted = platform::WorkerPool::PostForResult(find, weak_.Bind([this](const Separate& separate) {
    separate_ = separate;
    // Nobody left with a count above zero means that an earlier attempt has reached everybody.
    // With a count of zero the mail goes out as a single message.
    IsSeparate() && separate_.recipients.empty() ? DidSendAll() : DoWriteMessage();
  }));
  if (!posted) Finish(MakeNoAccountError(kName));
}

void SendMailFlowActiveSync::DoWriteMessage() {
  const auto write = [mail = mail_, only_to = IsSeparate() ? separate_.recipients.front() : ""] {
    auto text = std::make_shared<std::string>();
    mime::MessageBuilder(*mail, {.only_to = only_to}).Write(text.get());
    return std::shared_ptr<const std::string>(text);
  };
  const bool posted = shared::PostTaskForResult(
      shared::QX_FILE, write,
      weak_.Bind([this](const std::shared_ptr<const std::string>& message) { DidWriteMessage(message); }));
  if (!posted) Finish(MakeNoAccountError(kName));
}

void SendMailFlowActiveSync::DidWriteMessage(const std::shared_ptr<const std::string>& message) {
  if (message->empty()) return Finish(shared::MakeLogicError(0, "Logical", "Build message error."));
  as::SendEmailRequestSerializer command;
  command.mime = message;
  // Of three separate messages the first compares 3 with 3 and is filed, the next 2 with 3 and is
  // not. A single message compares 0 with 0 and is filed. A retry that skips someone already
  // reached files no second copy.
  command.save_in_sent_items = separate_.recipients.size() == separate_.all;
  // After a lost answer the server tells whether he has it.
  if (IsSeparate()) command.client_id = separate_.reached->MakeId(separate_.recipients.front());
  command_.Run(mail_->meta->account_id, std::move(command),
               weak_.Bind([this](const std::shared_ptr<as::SendEmailResponse>&, const shared::ErrorPtr& error) {
                 DidSend(error);
               }));
}

void SendMailFlowActiveSync::DidSend(const shared::ErrorPtr& error) {
  if (error) return FinishSending(error);
  if (!IsSeparate()) return DidSendAll();
  // Noted before the next message goes out, so that a later attempt skips this recipient.
  const auto note = [reached = separate_.reached, recipient = separate_.recipients.front()] {
    reached->Add(recipient);
  };
  // If the worker takes no task, the flow goes on without the note, as the message has been sent.
  if (!platform::WorkerPool::PostAndReply(note, weak_.Bind([this] { DidReach(); }))) DidReach();
}

void SendMailFlowActiveSync::DidReach() {
  separate_.recipients.erase(separate_.recipients.begin());
  if (separate_.recipients.empty()) return DidSendAll();
  // With four recipients and three left this is 100 * 1 / 4 = 25.
  Progress(static_cast<int64_t>(100 * (separate_.all - separate_.recipients.size()) / separate_.all));
  DoWriteMessage();
}

void SendMailFlowActiveSync::DidSendAll() {
  Progress(100);
  if (separate_.reached) separate_.reached->DidReachAll();
  // A copy of the callback goes along, so the store is told even if the flow is destroyed
  // meanwhile.
  const auto record = [taken = taken_callback] {
    if (taken) taken();
  };
  const auto finish = [this] {
    ListSentMails();
    Finish(nullptr);
  };
  // The mail has been sent, so the flow ends well even when the task cannot be posted.
  if (!shared::PostTaskAndReply(shared::QX_DB, record, weak_.Bind(finish))) finish();
}

// There it gets the id of the server's copy.
void SendMailFlowActiveSync::ListSentMails() const {
  const entity::Mailbox sent = cache::GetMailboxByType(mail_->meta->account_id, entity::kSent);
  if (!sent.Id.empty()) ListNewMails(sent, {}, kAllMails, 1, {});
}

}  // namespace qx
