#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "entity/mail.h"
#include "model/lookup/flow_types.h"
#include "platform/base/weak.h"

namespace qx {

// Sends one mail: once, whatever happens. Base of the senders of each protocol. Whoever makes it sets the callbacks,
// runs it, and deletes it in finish_callback or later; a deleted one tells nothing more. UI thread.
class SendMailFlow {
 public:
  explicit SendMailFlow(entity::MailPtr mail) : mail_(std::move(mail)) {}
  virtual ~SendMailFlow() = default;
  SendMailFlow(const SendMailFlow&) = delete;
  virtual void Run() = 0;
  // After it has finished in doubt (IsInDoubt): whether the server has the mail all the same. With an error it could
  // not be asked.
  void LookForCopy(std::function<void(const shared::ErrorPtr& error, bool is_there)> found);

  std::string verify_code;  // that a webmail server has asked for
  std::function<void(int64_t percent)> progress_callback;
  // On QX_DB, as soon as the server has taken the mail: there it can be written down even while the client ends.
  std::function<void()> taken_callback;
  DoneCallback finish_callback;

 protected:
  void Progress(int64_t percent);
  // True: there is no network, and nothing more is done. Who writes to a connection from before leaves the mail in
  // doubt.
  bool FinishOffline();
  void Finish(const shared::ErrorPtr& error);                       // the last step
  void FinishSending(const shared::ErrorPtr& answer);               // likewise, of the request that sends the mail
  virtual void FindCopy(std::function<void(bool is_there)> found);  // among the mails that were listed just now
  entity::Mailbox GetFolderOfCopy() const;

  const entity::MailPtr mail_;
  platform::WeakBinder weak_;
};

// What the user has sent of a meeting counts in his own calendar, too.
void SaveSentCalendar(const entity::Mail& mail);
void EnterSentMeetings(int64_t account);  // of which an earlier run had no time for that

// Of IMAP and POP3 accounts.
class SendMailFlowSMTP final : public SendMailFlow {
 public:
  using SendMailFlow::SendMailFlow;
  void Run() override;

  // Other than those of the mail, for receipts and forwarding rules. Empty: those of the mail.
  entity::MailAddress from;
  std::vector<entity::MailAddress> recipients;

 private:
  void DidSendMail(const shared::ErrorPtr& error);
};

}  // namespace qx
