/*
 * Sends a mail or a finished message through an SMTP session. Work fills in a missing sender,
 * collects the recipients and chooses between one message for all of them and a separate one for
 * each. The separate way records each success, so that a later attempt goes on with those who are
 * left. Afterwards the session's result and the server's words are handed to the operation,
 * whether it went well or not.
 */
#include "protocol/smtp/smtp_operations.h"

#include <algorithm>

#include "protocol/base/message_source.h"
#include "protocol/mime/message_header.h"
#include "protocol/smtp/reached_recipients.h"
#include "protocol/smtp/smtp_session.h"

namespace mail {

AsyncMailOperationManager* GetSMTPOperationManager() {
  static constexpr SessionProtocol kProtocol = {
      .kind = ServerKind::SMTP,
      .make_session = []() -> std::unique_ptr<Session> { return std::make_unique<SMTPSession>(); },
      .most_sessions = 2,
      .rest_seconds = 10,
      .ends_its_work = true};
  static AsyncMailOperationManager manager(kProtocol);
  return &manager;
}

// The cast relies on make_session above, which creates nothing but SMTPSession. With neither a
// mail nor a message the code stays at Send.
void SMTPSendOperation::Work(Session* session) {
  auto* const smtp = static_cast<SMTPSession*>(session);
  if (sender_.mail.empty() && mail_) sender_ = mail_->meta->Froms;
  const std::vector<std::string> recipients = CollectRecipients(mail_.get(), recipients_);
  ErrorCode code = ErrorCode::Send;
  if (mail_ || message_) {
    // Also to one: the others may have got theirs, and he, too, before the user took them out.
    const bool separately = mail_ && mail_->meta->ShowOneRcpt && !recipients.empty();
    code = separately ? SendSeparately(smtp, recipients) : SendToAll(smtp, recipients);
  }
  result_ = smtp->TakeResult();
  SetError(code, smtp->server_text());
}

ErrorCode SMTPSendOperation::SendToAll(SMTPSession* session, const std::vector<std::string>& recipients) {
  ErrorCode code = ErrorCode::None;
  // Whoever receives the message could read the Bcc header. The raw text is shared and const, so
  // the header is taken out of a copy, which is made only if there is one.
  if (mime::MessageHeader header; message_ && header.Parse(*message_) && !header.GetAll("Bcc").empty()) {
    auto without = std::make_shared<std::string>(*message_);
    mime::RemoveHeader(without.get(), "Bcc");
    message_ = std::move(without);
  }
  const std::unique_ptr<MessageSource> source =
      mail_ ? MessageSource::FromMail(*mail_, {.without_bcc = true}, ErrorCode::Send, &code)
            : MessageSource::FromText(message_);
  if (!source) return code;
  return session->Send(sender_.mail, recipients, source.get(),
                       [this](uint64_t done, uint64_t total) { ReportProgress(done, total); });
}

ErrorCode SMTPSendOperation::SendSeparately(SMTPSession* session, std::vector<std::string> recipients) {
  ReachedRecipients reached(*mail_);
  std::erase_if(recipients, [&](const std::string& recipient) { return reached.Contains(recipient); });
  // A bad address stops the mail before anybody has it.
  ErrorCode code = recipients.empty() ? ErrorCode::None : session->Try(sender_.mail, recipients);
  bool is_fresh = false;  // the connection
  for (size_t i = 0; i < recipients.size() && code == ErrorCode::None; ++i) {
    const mime::BuildOptions options{.without_bcc = true, .only_to = recipients[i]};
    const auto source = MessageSource::FromMail(*mail_, options, ErrorCode::Send, &code);
    if (!source) break;
    code = session->Send(sender_.mail, {recipients[i]}, source.get(), [&](uint64_t done, uint64_t total) {
      // Treats the mails as equally long: with three recipients and 1000 bytes each, 500 bytes
      // into the second make 1500 of 3000.
      ReportProgress(i * total + done, recipients.size() * total);
    });
    if (code == ErrorCode::None) reached.Add(recipients[i]);
    // Some servers take only so many mails on one connection.
    is_fresh = code == ErrorCode::Connection && !is_fresh && session->Resume();
    if (is_fresh) {
      code = ErrorCode::None;
      // Undone by the loop's ++i, so the same recipient comes again. At 0 the unsigned value wraps
      // round and back.
      --i;
    }
  }
  if (code == ErrorCode::None) reached.DidReachAll();
  return code;
}

// LogIn() reports success when the server offers no mechanism, so a check of the account must ask
// here whether anybody was logged in at all.
void SMTPCheckAccountOperation::Work(Session* session) {
  if (!static_cast<SMTPSession*>(session)->wants_tls_for_login()) return;
  SetError(ErrorCode::TLSNotAvailable, "The server takes no login without encryption.");
}

}  // namespace mail
