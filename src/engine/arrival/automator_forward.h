#pragma once

#include <memory>
#include <string>

#include "engine/rules/automator_runner.h"
#include "entity/account.h"
#include "platform/base/weak.h"
#include "protocol/smtp/send_result.h"
#include "shared/error.h"

namespace qx {

// Sends a mail on to the receiver that a rule names. As soon as the server has taken it, one transaction ends the job
// and, where the rule wants that, moves the mail to the deleted ones, unless the user has put it elsewhere meanwhile.
// Each kind of account gets the message its way.
class AutomatorForward : public AutomatorRunner {
 public:
  AutomatorForward(entity::AccountKey account, const entity::Automator& job) : account_(account), job_(job) {}
  void Run(Callback done) final;

 protected:
  virtual void DoRun() = 0;  // ends with Send, DidDeliver or Finish
  void Send(std::shared_ptr<std::string> message);
  void DidDeliver();  // otherwise than by Send
  void Finish(const shared::ErrorPtr& error, mail::SendResult sent = {}, bool removed = false);
  void Fail(shared::Error::Category category, std::string description);

  const entity::AccountKey account_;
  const entity::Automator job_;
  entity::MailAddress sender_, receiver_;
  platform::WeakBinder weak_;

 private:
  void DidGetMail(const entity::MailMetaPtr& mail);

  Callback done_;
  bool deletes_ = false;
  int64_t stored_at_ = 0;  // ms; the mail
};

}  // namespace qx
