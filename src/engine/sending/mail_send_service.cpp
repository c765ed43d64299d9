/*
 * Takes a written mail from draft to outbox to server, and tells others when sending is over. A
 * mail must be stored by SaveMailToOutbox before SendMail, which is called from its `saved`
 * callback. Ids are valid only within their account, so the flows get links of the mail's own
 * account, and what belongs to another one is cleaned or marked separately, after success.
 * HandOver counts the mails that are still on their way into the outbox and unknown to the
 * scheduler; waiting and IsSendingMails look at both.
 */
#include "engine/sending/mail_send_service.h"

#include <algorithm>

#include "engine/frame/flow_manager.h"
#include "engine/sending/schedule_mail_checker.h"
#include "engine/sending/send_mail_flow_scheduler.h"
#include "engine/sending/write_mail_flows.h"
#include "engine/server_ids/mail_changes.h"
#include "model/cache/accounts.h"
#include "platform/base/exit_manager.h"
#include "platform/base/log.h"
#include "shared/thread_manager.h"
#include "storage/app/main_storage.h"
#include "storage/mail/load_mail.h"
#include "storage/mail/mail_property_provider.h"
#include "storage/mail/sent_mail.h"

namespace qx {
namespace {

// Ids of another account name other mails in this one.
storage::WrittenMailLinks SelectLinks(int64_t account, const WriteMailAssociation& association) {
  // 0 stands for no mail: for account 1, a reference to mail 7 of account 1 gives 7, and one to
  // mail 7 of account 2 gives 0.
  const auto id_of = [&](const cache::MailId& mail) { return mail.account_id == account ? mail.mail_id : 0; };
  return {association.type, id_of(association.ref), id_of(association.draft), id_of(association.auto_draft)};
}

// What the written mail replaces in the account from which it was to be sent at first.
void DropInOtherAccount(int64_t account, const cache::MailId& mail) {
  if (mail.mail_id != 0 && mail.account_id != account) WriteMailCleanFlow(mail.account_id).Clean(mail.mail_id, {});
}

void MarkInOtherAccount(int64_t account, int type, const cache::MailId& mail) {
  if (mail.mail_id == 0 || mail.account_id == account) return;
  // The mark is made on the database thread; the changes come back as the result and are published
  // from the second callback.
  shared::PostTaskForResult(
      shared::QX_DB,
      [=] {
        storage::MailChanges changes;
        storage::AccountStorage* const storage = storage::GetAccountStorage(mail.account_id);
        // If the account has no storage, `changes` stays empty.
        if (storage) storage::MarkReferencedMail(storage, type, mail.mail_id, &changes);
        return changes;
      },
      [=](const storage::MailChanges& changes) { PublishMailChanges(mail.account_id, changes); });
}

// Mails that are being written into the outbox. Their senders believe that they leave. UI thread.
struct HandOver {
  static HandOver* GetInstance() { return platform::Lazy<HandOver>::Get(); }
  void DidEnd() {
    if (--mails > 0) return;
    // The list is taken out before it runs, because a waiter may put itself back into `waiting`,
    // which must not grow while it is being walked.
    for (const std::function<void()>& next : std::exchange(waiting, {})) next();
  }
  int mails = 0;
  std::vector<std::function<void()>> waiting;
};

// failures: of which the user had been told before.
void AwaitSentMailsSince(int failures, const std::function<void(bool none_failed)>& ended) {
  const std::function<void()> again = std::bind_front(AwaitSentMailsSince, failures, ended);
  // Checked before the scheduler, which may be idle while a mail is still being stored for it.
  if (HandOver::GetInstance()->mails > 0) return HandOver::GetInstance()->waiting.push_back(again);
  auto* const scheduler = FlowManager::GetInstance()->Get<SendMailFlowScheduler>();
  if (!scheduler->IsSending()) return ended(scheduler->shown_failures() == failures);
  // A report is only a reason to look again: other mails may still be leaving.
  scheduler->AddObserver({.report_callback = [again](const std::vector<SendMailResult>&) { again(); }});
}

// A report may cover several mails, so this one is sought by its key and counts only without an
// error.
bool WasSent(const std::vector<SendMailResult>& results, const entity::MailKey& mail) {
  return std::ranges::any_of(
      results, [&](const SendMailResult& result) { return !result.error && result.mail->meta->key() == mail; });
}

}  // namespace

void SaveDraft(bool automatic, const entity::MailPtr& mail, const WriteMailAssociation& association,
               WriteMailCallback saved) {
  const int64_t account = mail->meta->account_id;
  WriteMailSaveFlow(automatic, mail, SelectLinks(account, association)).Save([=](const entity::MailPtr& stored) {
    // Nothing is removed elsewhere unless the new copy is stored, or a failed save could cost the
    // user the text. An automatic save removes only the other account's automatic draft and leaves
    // `draft` there.
    if (stored) DropInOtherAccount(account, association.auto_draft);
    if (stored && !automatic) DropInOtherAccount(account, association.draft);
    if (saved) saved(stored);
  });
}

void SaveMailToOutbox(const entity::MailPtr& mail, const WriteMailAssociation& association, WriteMailCallback saved) {
  const int64_t account = mail->meta->account_id;
  // Counted before the flow starts, so IsSendingMails is true from here on. The callback must
  // reach DidEnd on failure too, or those who wait would never be called.
  ++HandOver::GetInstance()->mails;
  WriteMailOutboxFlow(mail, SelectLinks(account, association)).Save([=](const entity::MailPtr& stored) {
    if (stored) DropInOtherAccount(account, association.auto_draft);
    if (stored) DropInOtherAccount(account, association.draft);
    if (saved) saved(stored);
    HandOver::GetInstance()->DidEnd();  // only now: `saved` sends it
  });
}

void CleanWriteMail(int64_t account, int64_t mail, std::function<void()> done) {
  WriteMailCleanFlow(account).Clean(mail, std::move(done));
}

void SwitchWriteMailAccount(const entity::MailPtr& mail, const WriteMailAssociation& association, int64_t old_account,
                            int64_t new_account, WriteMailCallback stored) {
  const cache::AccountMetaPtr from = cache::GetAccountMeta(old_account), to = cache::GetAccountMeta(new_account);
  if (!from || !to) {
    LOG(ERROR) << "Switch account can't find account.";
    // Null reports the failure, here still within the call.
    if (stored) stored(nullptr);
    return;
  }
  // 0 if the automatic draft is not in the old account.
  const int64_t auto_draft = SelectLinks(old_account, association).auto_draft;
  WriteMailSwitchAccountFlow(mail, auto_draft).Switch(from->key(), to->key(), std::move(stored));
}

void SendMail(const entity::MailPtr& mail, const WriteMailAssociation& association, const std::string& verify_code,
              SendReportCallback reported) {
  auto* const scheduler = FlowManager::GetInstance()->Get<SendMailFlowScheduler>();
  const entity::MailKey key = mail->meta->key();
  // The observer is added before Send, so that no report can be missed. A referenced mail of
  // another account is marked only once this mail has really gone out, not when it is merely
  // queued.
  scheduler->AddObserver({.report_callback = [=](const std::vector<SendMailResult>& results) {
    if (WasSent(results, key)) MarkInOtherAccount(key.account_id, association.type, association.ref);
    if (reported) reported(results);
  }});
  scheduler->Send(mail, SelectLinks(key.account_id, association).draft, verify_code);
}

bool IsSendingMails() {
  return HandOver::GetInstance()->mails > 0 || FlowManager::GetInstance()->Get<SendMailFlowScheduler>()->IsSending();
}

void AwaitSentMails(std::function<void(bool none_failed)> ended) {
  // The count is read now, so failures already shown are not held against the mails awaited here.
  AwaitSentMailsSince(FlowManager::GetInstance()->Get<SendMailFlowScheduler>()->shown_failures(), ended);
}

// Loads the mail and its reference on the database thread, then stores it in the outbox and sends
// it. Both steps copy the key and do not use this object, which may be gone before they run.
void ScheduleMailSender::Start() {
  struct Loaded {
    std::shared_ptr<entity::Mail> mail;
    int64_t type = 0, ref = 0;
  };
  shared::PostTaskForResult(
      shared::QX_DB,
      [key = key_] {
        Loaded loaded{.mail = storage::LoadFullMail(key.account_id, key.mail_id)};
        storage::MailPropertyProvider* const properties = storage::GetMailPropertyProvider(key.account_id);
        // Without properties type and ref stay 0, which SelectLinks passes on as no reference.
        if (properties) properties->GetReference(key.mail_id, &loaded.type, &loaded.ref);
        return loaded;
      },
      [key = key_](const Loaded& loaded) {
        if (!loaded.mail) {
          LOG(INFO) << "Scheduled mail " << key.mail_id << " of account " << key.account_id << " is gone";
          return;
        }
        loaded.mail->meta->SetScheduleDelivery(false);
        // The scheduled mail is its own draft here, so the outbox flow and SendMail get its id as
        // the one that is replaced.
        const WriteMailAssociation association{
            .type = static_cast<int>(loaded.type), .ref = {key.account_id, loaded.ref}, .draft = key};
        // The same transaction takes it off the schedule.
        SaveMailToOutbox(
            loaded.mail, association, [=, time = loaded.mail->meta->OrigDate](const entity::MailPtr& mail) {
              // Runs inside `saved`, before HandOver lowers its count, so there is no moment
              // between storing and sending at which the mail seems to have left.
              if (mail) return SendMail(mail, association, {}, {});
              LOG(ERROR) << "Scheduled mail " << key.mail_id << " of account " << key.account_id << " cannot be stored";
              ScheduleMailChecker::GetInstance()->Add(key.account_id, key.mail_id, time);  // its next tick tries again
            });
      });
}

}  // namespace qx
