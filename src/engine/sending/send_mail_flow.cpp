/*
 * Sends a mail by SMTP and holds the steps that flows of other protocols share. Run starts an
 * operation whose callbacks return to the main thread through weak bindings, and the outcome goes
 * to Finish, which hands it to finish_callback and then lists the sent folder. After an outcome in
 * doubt the owner may keep the flow and call LookForCopy, which lists the folder afresh and lets
 * FindCopy search the storage. Meetings that were sent are entered in the user's calendar by
 * functions that need no flow.
 */
#include "engine/sending/send_mail_flow.h"

#include <algorithm>

#include "engine/listing/mail_list_service.h"
#include "engine/sending/send_failure.h"
#include "model/cache/accounts.h"
#include "model/lookup/listable_mailbox.h"
#include "model/lookup/mailbox_cache_util.h"
#include "model/lookup/session_info.h"
#include "model/settings/config_service_manager.h"
#include "model/settings/services.h"
#include "platform/base/log.h"
#include "platform/sockets/network_monitor.h"
#include "protocol/base/error_meaning.h"
#include "protocol/base/operation_manager.h"
#include "protocol/base/session_manager.h"
#include "protocol/smtp/smtp_operations.h"
#include "shared/thread_manager.h"
#include "storage/calendar/calendar_app_storage.h"
#include "storage/calendar/meeting_mails.h"
#include "storage/mail/account_storage.h"
#include "storage/mail/load_mail.h"
#include "storage/mail/local_mailboxes.h"
#include "storage/mail/mail_property_provider.h"
#include "storage/mail/sent_mail.h"

namespace qx {
namespace {

// Differs from kNoSendingServer, which is one less, so that an account without a server can be
// told by a reason of its own.
constexpr uint32_t kNoCode = ~0u;

// For the warning before the next one.
void RememberLargestMail(int64_t account, uint64_t bytes) {
  // Rounded down, so 5,000,000 bytes are kept as 4882. The limit is applied before the cast, as a
  // huge value would not fit the 32 bits of the setting.
  const auto kilobytes = static_cast<int32_t>(std::min<uint64_t>(bytes / 1024, INT32_MAX));
  config::ConfigService* const settings = config::GetAccountConfigService(account);
  // A value that has not changed is not written to disk again after each mail.
  if (!settings || settings->GetInt("LargestMailKB") == kilobytes) return;
  settings->SetInt("LargestMailKB", kilobytes);
  settings->Serialize();
}

// Some servers keep a copy of what is sent.
void ListSentMails(const entity::MailMeta& mail) {
  const entity::Mailbox sent = cache::GetMailboxByType(mail.account_id, entity::kSent);
  if (!sent.Id.empty() && CanListNewMails(sent)) ListNewMails(sent, {}, kAllMails, 2, {});
}

}  // namespace

void SaveSentCalendar(const entity::Mail& mail) {
  const entity::MailContentPtr calendar = mail.GetCalendarContent();
  const cache::AccountConfigPtr config = cache::GetAccountConfig(mail.meta->account_id);
  // Most mails carry no calendar and end here, so callers need not check for one.
  if (!calendar || !calendar->OrigBody || !config) return;
  const int64_t account = mail.meta->account_id;
  shared::PostTaskForResult(
      shared::QX_DB,
      [account, id = mail.meta->LocalId, user = config->GetSenderAddress(), calendar] {
        // The calendar is written before the mark is cleared. If the program ends between the two,
        // the mark remains and EnterSentMeetings can enter the meeting later. The mark goes even
        // when nothing was saved.
        const bool saved =
            shared::ApplyMeetingAnswerToCalendar(account, user, std::nullopt, calendar, ical::kRequest, 0, true);
        if (auto* const properties = storage::GetMailPropertyProvider(account))
          properties->SetMeetingToEnter(id, false);
        return saved;
      },
      [account, has_calendars = config->EnableCalendar](bool saved) {
        if (!saved) return;
        shared::RunCalendarChangedHook();  // it is shown, and the user reminded of it
        if (has_calendars) GetServices().calendars->SyncLater(account);
      });
}

void EnterSentMeetings(int64_t account) {
  using Mails = std::vector<entity::MailPtr>;
  shared::PostTaskForResult(
      shared::QX_DB,
      [account] {
        storage::AccountStorage* const storage = storage::GetAccountStorage(account);
        std::vector<int64_t> ids;
        Mails mails;
        if (!storage || !storage->property_provider()->FindMeetingsToEnter(&ids)) return mails;
        for (const int64_t id : ids) {
          const entity::MailPtr mail = storage::LoadFullMail(storage, id);
          // The scheduler sets the mark before it sends, so a marked mail may still lie in the
          // outbox. It has not been sent yet, and its meeting must not be entered; the mark stays
          // for later.
          if (mail && !storage::IsOutboxMailbox(storage->account(), mail->meta->Mailbox)) mails.push_back(mail);
        }
        return mails;
      },
      [](const Mails& mails) {
        for (const entity::MailPtr& mail : mails) SaveSentCalendar(*mail);
      });
}

void SendMailFlow::Progress(int64_t percent) {
  VLOG(1) << "Send mail progress " << percent << "%";
  if (progress_callback) progress_callback(percent);
}

bool SendMailFlow::FinishOffline() {
  // Nothing has been sent at this point, so the error carries no doubt. After true the flow may be
  // deleted already, and the caller must return without touching its members.
  if (platform::GetConnectionType() != platform::ConnectionType::kNone) return false;
  Finish(mail::MakeMailError("No network", mail::ErrorCode::Connection));
  return true;
}

void SendMailFlow::Finish(const shared::ErrorPtr& error) {
  if (error) LOG(ERROR) << "Send mail failure. " << error;
  // Held here because the callback may delete the flow and mail_ with it. The callback, too, is
  // moved out of its member before the call, so it does not destroy itself while it runs, and a
  // second Finish would find none to call.
  const entity::MailPtr mail = mail_;
  // First, so that the mail lies in its folder when the server's copy is found. It may delete this flow.
  if (const DoneCallback callback = std::exchange(finish_callback, nullptr)) callback(error);
  ListSentMails(*mail->meta);
}

void SendMailFlow::FinishSending(const shared::ErrorPtr& answer) {
  // A clear refusal goes on unchanged. Doubt is added just where the answer was lost, since the
  // server may have taken the mail by then.
  Finish(answer && mail::IsAnswerLost(*answer) ? AddDoubt(answer) : answer);
}

// One that waits for its time lies among the drafts.
entity::Mailbox SendMailFlow::GetFolderOfCopy() const {
  return cache::GetMailboxByType(mail_->meta->account_id,
                                 mail_->meta->IsScheduleDelivery() ? entity::kDrafts : entity::kSent);
}

void SendMailFlow::LookForCopy(std::function<void(const shared::ErrorPtr& error, bool is_there)> found) {
  const auto find = [this, found = std::move(found)](const shared::ErrorPtr& error, const entity::MailMetas&,
                                                     const ListMailResult&) {
    // The error says that the server could not be asked, which the caller must keep apart from a
    // search that found nothing.
    if (error) return found(error, false);
    FindCopy([found](bool is_there) { found(nullptr, is_there); });
  };
  const entity::Mailbox folder = GetFolderOfCopy();
  // Where the folder cannot be listed, the search goes on at once in what is stored already.
  if (folder.Id.empty() || !CanListNewMails(folder)) return find(nullptr, {}, {});
  ListNewMails(folder, {}, kAllMails, 2, weak_.Bind(find));
}

void SendMailFlow::FindCopy(std::function<void(bool is_there)> found) {
  shared::PostTaskForResult(
      shared::QX_DB,
      [mail = mail_->meta] {
        storage::AccountStorage* const storage = storage::GetAccountStorage(mail->account_id);
        return storage && storage::HasServerCopy(storage, *mail);
      },
      weak_.Bind(std::move(found)));
}

void SendMailFlowSMTP::Run() {
  Progress(0);
  const cache::AccountConfigPtr account = cache::GetAccountConfig(mail_->meta->account_id);
  if (!account) return Finish(shared::MakeLogicError(kNoCode, "Flow", "Account not exist"));
  if (!account->SMTPServerConfig) {
    return Finish(shared::MakeLogicError(kNoSendingServer, "Flow", "SMTP config not found"));
  }
  const entity::SMTPServerConfig& server = *account->SMTPServerConfig;
  LOG(INFO) << "SendMail: SMTP send mail start, host: " << server.host << ", port: " << server.port
            << ", ssl: " << static_cast<int>(server.sslType) << ", user: " << server.user
            << ", pass empty: " << server.pass.empty();

  const auto login = CreateSMTPSessionInfo(server);
  mail::SessionManager::GetInstance()->LetLoginBeTried(*login);
  auto operation = std::make_shared<mail::SMTPSendOperation>(login, 2);
  operation->SetMail(mail_);
  operation->SetSender(from);
  operation->SetRecipients(recipients);
  // Bound here and called on the main thread, so that a report from an operation that outlives its
  // flow does nothing.
  const std::function<void(int64_t)> progress = weak_.Bind([this](int64_t percent) { Progress(percent); });
  operation->SetProgressCallback([progress](uint64_t done, uint64_t total) {
    // Guards the division below. With 512 of 2048 bytes done, 25 is reported.
    if (total == 0) return;
    shared::PostTaskToMain([progress, percent = static_cast<int64_t>(done * 100 / total)] { progress(percent); });
  });
  const DoneCallback reply = weak_.Bind([this](const shared::ErrorPtr& error) { DidSendMail(error); });
  // Captures copies and not the flow, because the operation may run on after the flow is gone.
  operation->SetCallback([taken = taken_callback, reply, account = mail_->meta->account_id](
                             const shared::ErrorPtr& error, mail::SendResult sent) {
    // Called before the way back to the main thread, so the mail is recorded as sent even if that
    // thread gets to nothing more.
    if (!error && taken) taken();
    shared::PostTaskToMain([reply, account, sent, told = sent.unconfirmed ? AddDoubt(error) : error] {
      // Needs the account alone, so the limit is remembered even if the flow has been deleted.
      // AddDoubt keeps the code, and the comparison holds for a doubtful error as well.
      if (!told || told->code == static_cast<uint32_t>(mail::ErrorCode::TooLarge)) {
        RememberLargestMail(account, sent.largest_mail);
      }
      reply(told);
    });
  });
  // The answer comes to the thread that adds it.
  shared::PostTaskToDb([operation] { mail::GetSMTPOperationManager()->Add(operation); });
}

void SendMailFlowSMTP::DidSendMail(const shared::ErrorPtr& error) {
  LOG(INFO) << "DidSendMail: SMTP send mail finished, error: " << error;
  // Must come before Finish, which may delete this flow. Finish serves here instead of
  // FinishSending, as the operation's callback has added the doubt already.
  if (!error) Progress(100);
  Finish(error);
}

}  // namespace qx
