#pragma once

// SendMailWithoutWindow sends a stored mail through the main window's MainWindowSending, which also puts a
// SendMailErrorWindow up for every mail that the engine could not send. It takes only drafts and failed mails. Whoever
// else sends for the user sets the mail's dates and calls qx::CountWrittenMail, as it does; and whoever opens a failed
// mail for editing closes its error window, whose button would send the old text as well. SendingState and
// ShowSendingAnimation are for the mail page; the order of their calls stands in sending_state.h.

#include <cstdint>
#include <map>
#include <memory>
#include <set>
#include <string>
#include <vector>

#include "engine/sending/send_failure.h"
#include "entity/account.h"
#include "entity/mail.h"
#include "model/lookup/flow_types.h"
#include "model/notify/delegates.h"
#include "platform/base/weak.h"
#include "platform/window/window.h"
#include "ui/sending/waiting_mails.h"

namespace ui {

class MainWindowBase;

// The main window's share in sending: it sends stored mails without a compose window, and while it lives the user is
// told of every mail that was not sent.
class MainWindowSending {
 public:
  explicit MainWindowSending(MainWindowBase* window);
  ~MainWindowSending();
  MainWindowSending(const MainWindowSending&) = delete;

  void SendMail(const entity::MailKey& mail, const std::string& verify_code, bool by_itself = false);

 private:
  void OnFailure(int64_t account, int64_t mail, const std::string& subject, const qx::SendFailure& failure);
  void AskLogin(int64_t account);
  platform::Show HowToTell() const;
  void OnVerified(int64_t account);
  void SendWaitingMails(int64_t account, const WaitingMails::Mails& mails);
  void OnReport(const std::vector<qx::SendMailResult>& results);
  void OnDraftFilesLost(const entity::MailKey& draft, const std::vector<entity::MailAttachmentPtr>& lost);

  struct StoredMail {
    entity::MailPtr mail;  // null: there is none to be sent
    qx::WriteMailAssociation association;
  };

  // The steps, in the order in which they run.
  void DidSettleDoubt(const entity::MailKey& key, const shared::ErrorPtr& error, const std::string& verify_code);
  static StoredMail LoadMail(const entity::MailKey& key);  // QX_DB
  void DidLoadMail(const entity::MailKey& key, const StoredMail& stored, const std::string& verify_code);
  bool CheckSendAttachments(const entity::Mail& mail);
  void DidSaveToOutbox(const StoredMail& stored, const entity::MailPtr& queued, const std::string& verify_code);

  MainWindowBase* const window_;
  std::map<entity::MailKey, bool> on_their_way_;        // to the outbox, by themselves? A second click sends none twice
  std::map<entity::MailKey, bool> sent_by_themselves_;  // did a box tell that they wait?
  // By account, the login with which a mail was refused, until one is sent or the login is another: an account is also
  // verified whenever it has received, which says nothing about sending.
  std::map<int64_t, std::shared_ptr<const entity::SMTPServerConfig>> refused_;
  std::set<entity::MailKey> told_of_lost_files_;  // drafts, in this run
  notify::AccountNotificationDelegate accounts_;
  notify::SendNotificationDelegate reports_;
  WaitingMails waiting_mails_;
  platform::WeakBinder weak_;
};

// Sends a draft or a mail that has failed, and no other, with the date of now. One that somebody is writing on is shown
// to him instead. `verify_code`: when the server has asked for one.
void SendMailWithoutWindow(int64_t account, int64_t mail, const std::string& verify_code);
void CancelSending(const entity::MailKey& mail);  // of one that failed: it leaves only when the user sends it again
void MendServers(int64_t account);                // the user does that

}  // namespace ui
