#pragma once

#include <memory>
#include <string>
#include <vector>

#include "entity/mail.h"
#include "protocol/base/operation_manager.h"
#include "protocol/smtp/send_result.h"

namespace mail {

AsyncMailOperationManager* GetSMTPOperationManager();

class SMTPSession;

// Sends one message. Progress counts bytes; the sender turns them into percent.
class SMTPSendOperation final : public OperationWithResult<SendResult> {
 public:
  using OperationWithResult::OperationWithResult;
  void SetMail(entity::MailPtr mail) { mail_ = std::move(mail); }                         // either this
  void SetMessage(std::shared_ptr<const std::string> raw) { message_ = std::move(raw); }  // or a finished message
  void SetSender(entity::MailAddress sender) { sender_ = std::move(sender); }  // envelope; empty: the mail's From
  // Empty: the mail's To, Cc and Bcc.
  void SetRecipients(std::vector<entity::MailAddress> recipients) { recipients_ = std::move(recipients); }

 protected:
  void Work(Session* session) override;

 private:
  ErrorCode SendToAll(SMTPSession* session, const std::vector<std::string>& recipients);
  // Each gets a mail in which no other is named.
  ErrorCode SendSeparately(SMTPSession* session, std::vector<std::string> recipients);

  entity::MailPtr mail_;
  std::shared_ptr<const std::string> message_;
  entity::MailAddress sender_;
  std::vector<entity::MailAddress> recipients_;
};

class SMTPCheckAccountOperation final : public OperationWithResult<Nothing> {
 public:
  SMTPCheckAccountOperation(SessionInfoPtr info, int priority) : OperationWithResult(std::move(info), priority) {
    fresh_connection_ = passes_confinement_ = true;
  }
  void WaitForTurn() { passes_confinement_ = false; }  // with a login that the server has refused

 protected:
  void Work(Session* session) override;
};

}  // namespace mail
