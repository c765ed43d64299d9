/*
 * Sends stored mails without a compose window and tells the user when one could not be sent.
 * SendMail starts a chain of callbacks that settles whether an earlier attempt got through, loads
 * the mail on the database thread, saves it to the outbox and hands it to the engine.
 * on_their_way_ holds the mail from the first step until the outbox answers, and each way out
 * before that has to remove it. Failures, refused logins, lost files and send reports come back
 * through hooks and delegates set in the constructor. There sent_by_themselves_, refused_ and
 * told_of_lost_files_ decide whether and how the user is told.
 */
#include "ui/sending/main_window_sending.h"

#include <algorithm>
#include <functional>

#include "engine/sending/mail_send_service.h"
#include "engine/sending/send_failure.h"
#include "engine/sending/sent_auto_save_manager.h"
#include "engine/uplink/save_draft_flow.h"
#include "engine/usage/mail_statistics.h"
#include "engine/usage/statistics.h"
#include "entity/account_traits.h"
#include "entity/attachment_file.h"
#include "entity/send_state.h"
#include "model/cache/accounts.h"
#include "model/lookup/mail_cache_util.h"
#include "platform/base/log.h"
#include "platform/base/time.h"
#include "platform/files/path.h"
#include "shared/thread_manager.h"
#include "shared/utf8.h"
#include "storage/app/main_storage.h"
#include "storage/mail/load_mail.h"
#include "storage/mail/local_mailboxes.h"
#include "storage/mail/mail_property_provider.h"
#include "storage/mail/mailbox_provider.h"
#include "storage/mail/sent_mail.h"
#include "ui/base/main_window_base.h"
#include "ui/base/windows_manager.h"
#include "ui/framework/global_resources.h"
#include "ui/framework/string_util.h"
#include "ui/login_window/reverify_util.h"
#include "ui/login_window/server_setting_window.h"
#include "ui/mail_write_window/compose.h"
#include "ui/mail_write_window/mail_write_window.h"
#include "ui/msgbox/msg_box.h"
#include "ui/sending/send_mail_error_window.h"
#include "ui/utils/mail_window_util.h"

namespace ui {
namespace {

MainWindowSending* current = nullptr;  // there is one main window

// A draft, or a mail that has failed. One that was sent keeps its id, so a late click finds it among the sent ones.
bool WaitsForUser(const entity::MailMeta& mail, storage::MailPropertyProvider* properties) {
  const entity::AccountKey account{mail.account_id, mail.account_kind};
  if (storage::IsLocalDraftMailbox(account, mail.Mailbox)) return true;
  if (storage::IsOutboxMailbox(account, mail.Mailbox)) {
    int64_t state = entity::kSendFailed;
    // A mail in the outbox without a stored send state counts as failed, so it can still be sent
    // again. One with any other state than kSendFailed is refused.
    return !properties->GetSendState(mail.LocalId, &state) || state == entity::kSendFailed;
  }
  storage::MailboxProvider* const mailboxes = storage::GetMailboxProvider(mail.account_id);
  entity::Mailbox folder;
  return mailboxes && mailboxes->GetMailbox(mail.Mailbox, &folder) && folder.Type == entity::kDrafts;
}

// "": all files are there.
std::string DescribeMissingAttachments(const std::vector<entity::MailAttachmentPtr>& attachments) {
  constexpr int kLongestName = 20;
  std::string name;
  int count = 0;
  for (const entity::MailAttachmentPtr& attachment : attachments) {
    if (entity::HasWholeFile(*attachment)) continue;
    ++count;
    // The first missing file lends its name to the text: with a.doc and b.doc gone, name stays
    // a.doc, count ends at 2 and the RESEND1 text is chosen.
    if (name.empty()) name = attachment->Name.empty() ? platform::NameOf(attachment->LocalPath) : attachment->Name;
  }
  if (count == 0) return "";
  const char* const text =
      count == 1 ? "STRID_MAIL_WRITE_ATTACH_IS_INVALID_RESEND2" : "STRID_MAIL_WRITE_ATTACH_IS_INVALID_RESEND1";
  return FormatString(GetStringById(text), shared::Utf16Prefix(name, kLongestName), count);
}

MsgBox* MakeLostFilesBox(const entity::MailKey& mail, const std::string& text) {
  const std::string id = "lost files " + std::to_string(mail.account_id) + " " + std::to_string(mail.mail_id);
  // The id is made from the account and the mail, so an earlier box about the same mail is
  // destroyed before the new one takes its id.
  if (auto* const open = WindowsManager::GetInstance()->FindWindow<MsgBox>(id)) open->Destroy();
  auto* const box = new MsgBox;
  box->SetWindowId(id);
  box->SetTitleById("STRID_TIPS");
  box->SetSubject(text);
  box->SetButtonTexts("STRID_SEND_MAIL_ERROR_REWRITE", "", "STRID_CANCEL");
  box->CloseOnAccountEvent(mail.account_id);
  return box;
}

std::function<void(int result)> EditWhenAsked(const entity::MailKey& mail) {
  return [mail](int result) {
    if (result == MsgBox::kYes) EditMail(mail);
  };
}

void ShowFailure(int64_t account, int64_t mail, const std::string& subject, const qx::SendFailure& failure,
                 platform::Show how = platform::Show::kNormal) {
  // Only after kServerMissing does the mail leave later by itself. The flag lets the error window
  // say so and makes its cancel button call CancelSending.
  const bool leaves_later = failure.kind == entity::kServerMissing;
  ShowSendMailErrorWindow(failure.page, {subject, failure.details, failure.reason, account, mail, leaves_later}, how);
}

void CountSuccess(const entity::MailKey& mail, const std::vector<qx::SendMailResult>& results) {
  for (const qx::SendMailResult& result : results) {
    if (!result.error && result.mail->meta->key() == mail) qx::Statistics::IncreaseCount("op_writemail_succeed_count");
  }
}

}  // namespace

MainWindowSending::MainWindowSending(MainWindowBase* window)
    : window_(window), waiting_mails_(std::bind_front(&MainWindowSending::SendWaitingMails, this)) {
  current = this;
  // The hooks are global and hold a bare this, so they must not outlive the object. The destructor
  // puts empty ones in their place.
  qx::GetSendFailureWindows() = {.show = std::bind_front(&MainWindowSending::OnFailure, this),
                                 .ask_login = [this](int64_t account, int64_t) { AskLogin(account); }};
  accounts_.OnAccountVerified = [this](const entity::AccountMeta& account) { OnVerified(account.id); };
  qx::GetLostFilesHook() = std::bind_front(&MainWindowSending::OnDraftFilesLost, this);
  reports_.OnSendReport = std::bind_front(&MainWindowSending::OnReport, this);
}

MainWindowSending::~MainWindowSending() {
  current = nullptr;
  qx::GetSendFailureWindows() = {};
  qx::GetLostFilesHook() = {};
}

void MainWindowSending::OnFailure(int64_t account, int64_t mail, const std::string& subject,
                                  const qx::SendFailure& failure) {
  // Taking the entry out makes it count for one attempt only. The next failure of this mail is
  // told in the ordinary way, unless the mail was sent by itself again.
  const auto sent = sent_by_themselves_.extract({account, mail});
  if (sent.empty() || failure.kind != entity::kServerMissing) {
    return ShowFailure(account, mail, subject, failure, HowToTell());
  }
  const bool had_box = sent.mapped();  // without it he would take the mail for sent
  if (had_box) ShowFailure(account, mail, subject, failure, platform::Show::kNoActivate);
}

void MainWindowSending::AskLogin(int64_t account) {
  const cache::AccountConfigPtr config = cache::GetAccountConfig(account);
  // Keeps the login as it was when refused, so that OnVerified can see whether it has changed. A
  // null entry, from an account without a configuration, holds nothing back there.
  refused_[account] = config ? config->SMTPServerConfig : nullptr;
  ShowVerifyFailedMsgBox(account, HowToTell());
}

// Who has gone on to write another mail must not press a button here with his next Enter.
platform::Show MainWindowSending::HowToTell() const {
  const platform::WindowId active = platform::GetActiveWindow();
  return active && active != window_->GetHandle() ? platform::Show::kNoActivate : platform::Show::kNormal;
}

void MainWindowSending::OnReport(const std::vector<qx::SendMailResult>& results) {
  std::map<int64_t, bool> accounts;  // whether all were sent
  for (const qx::SendMailResult& result : results) {
    const int64_t account = result.mail->meta->account_id;
    // One failure decides for the whole account: sent, failed, sent gives true, false, false, and
    // the account goes to TryLater below instead of Try.
    accounts.try_emplace(account, true).first->second &= !result.error;
    // Servers refuse the right password, too, for a while. When one takes it again, nothing else tells.
    const cache::AccountMetaPtr meta = cache::GetAccountMeta(account);
    // The error is tested before the erase, so only a mail that was sent lifts the refusal. The
    // entry is gone before LoginOrVerify runs, and an OnVerified that follows is not held up by
    // it.
    if (!result.error && refused_.erase(account) > 0 && meta) LoginOrVerify(*meta);
  }
  for (const auto& [account, all_sent] : accounts) {
    all_sent ? waiting_mails_.Try(account) : waiting_mails_.TryLater(account);
  }
}

// The server may have taken the old password again. That of another one may still be wanted.
void MainWindowSending::OnVerified(int64_t account) {
  const cache::AccountConfigPtr config = cache::GetAccountConfig(account);
  const auto refused = refused_.find(account);
  // This compares the shared pointers, not the settings behind them: while the cache hands out the
  // same object, the login counts as the refused one and the question stays open.
  if (refused != refused_.end() && refused->second && config && refused->second == config->SMTPServerConfig) return;
  refused_.erase(account);
  SetLoginAsked(account, LoginQuestion::kAnswered);
}

void MainWindowSending::SendWaitingMails(int64_t account, const WaitingMails::Mails& mails) {
  for (const auto& [id, draft] : mails) {
    // A compose window may hold newer text than the stored mail, so a mail is skipped when it or
    // its draft is open in one. A draft id of 0 means there is none.
    const bool edits = FindMailWriteWindow({account, id}) || (draft != 0 && FindMailWriteWindow({account, draft}));
    if (!edits) SendMail({account, id}, "", true);
  }
}

void MainWindowSending::SendMail(const entity::MailKey& mail, const std::string& verify_code, bool by_itself) {
  // The account is tested first, so a missing one leaves no entry behind. emplace fails for a mail
  // that is already under way, and the second request is dropped.
  if (!cache::GetAccountMeta(mail.account_id) || !on_their_way_.emplace(mail, by_itself).second) return;
  qx::SentAutoSaveManager::GetInstance()->SettleDoubt(
      mail, weak_.Bind([this, mail, verify_code](const shared::ErrorPtr& error) {
        DidSettleDoubt(mail, error, verify_code);
      }));
}

void MainWindowSending::DidSettleDoubt(const entity::MailKey& key, const shared::ErrorPtr& error,
                                       const std::string& verify_code) {
  if (error) {  // it may be there: who sends it unseen sends it twice
    on_their_way_.erase(key);
    const entity::MailMetaPtr mail = cache::FindCachedMail(key);
    qx::SendFailure failure = qx::DescribeSendFailure(*error);
    // Replaces the kind taken from the error, so that ShowFailure cannot promise that a mail in
    // doubt will leave later by itself.
    failure.kind = entity::kInDoubt;
    return ShowFailure(key.account_id, key.mail_id, mail ? mail->Subject : "", failure);
  }
  shared::PostTaskForResult(
      shared::QX_DB, [key] { return LoadMail(key); },
      weak_.Bind([this, key, verify_code](const StoredMail& stored) { DidLoadMail(key, stored, verify_code); }));
}

MainWindowSending::StoredMail MainWindowSending::LoadMail(const entity::MailKey& key) {
  storage::AccountStorage* const storage = storage::GetAccountStorage(key.account_id);
  const int64_t edited = storage ? storage::FindEditedDraft(storage, key.mail_id) : 0;
  // The edited draft takes the place of the mail, so its text is the one sent. The result can then
  // have another key than the one asked for, while on_their_way_ still holds the latter.
  if (edited != 0) return LoadMail({key.account_id, edited});
  const std::shared_ptr<entity::Mail> mail = storage::LoadFullMail(key.account_id, key.mail_id);
  storage::MailPropertyProvider* const properties = storage::GetMailPropertyProvider(key.account_id);
  if (!mail || !properties || !WaitsForUser(*mail->meta, properties)) return {};
  // A mail without a delivery time is dated now. A scheduled one keeps its dates and goes on only
  // if its kind of account has sends_at_time; otherwise the empty result ends the sending.
  if (!mail->meta->IsScheduleDelivery()) {
    mail->meta->OrigDate = mail->meta->ReceivedDate = platform::NowMs();
  } else if (!entity::TraitsOf(mail->meta->account_kind).sends_at_time) {
    return {};  // it goes at its time
  }
  int64_t type = 0, ref = 0, draft = 0;
  properties->GetReference(key.mail_id, &type, &ref);
  properties->GetDraftId(key.mail_id, &draft);
  return {mail, {.type = static_cast<int>(type), .ref = {key.account_id, ref}, .draft = {key.account_id, draft}}};
}

void MainWindowSending::DidLoadMail(const entity::MailKey& key, const StoredMail& stored,
                                    const std::string& verify_code) {
  if (!stored.mail) LOG(ERROR) << "SendMail : model is invalid.";
  const cache::MailId draft = stored.association.draft;
  MailWriteWindow* const writing = draft.mail_id != 0 ? FindMailWriteWindow(draft) : nullptr;
  if (writing) writing->ActivateWindow();  // with a newer text than is stored
  // CheckSendAttachments puts up a box, so it comes last, when there is a mail to send and nobody
  // is writing on it.
  const bool lacks_files = stored.mail && !writing && !CheckSendAttachments(*stored.mail);
  if (lacks_files) CancelSending(key);  // he has been told, and it would fail each time
  if (!stored.mail || writing || lacks_files) {
    on_their_way_.erase(key);
    return;
  }
  const std::string box = FormatAccountMailId(key.account_id, key.mail_id);
  // Looked up before the mail is sent again, for OnFailure, which stays silent about a server that
  // is still missing if no window had told of the mail.
  const bool has_box = WindowsManager::GetInstance()->FindWindow<SendMailErrorWindow>(box);
  qx::SaveMailToOutbox(stored.mail, stored.association, weak_.Bind([=, this](const entity::MailPtr& queued) {
    // extract stands first so that the entry goes even when nothing was queued; otherwise the mail
    // could not be sent again while this object lives. The new entry takes the key of the queued
    // mail and is made before DidSaveToOutbox hands that mail to the engine.
    if (on_their_way_.extract(key).mapped() && queued) sent_by_themselves_.emplace(queued->meta->key(), has_box);
    DidSaveToOutbox(stored, queued, verify_code);
  }));
}

bool MainWindowSending::CheckSendAttachments(const entity::Mail& mail) {
  const std::string text = DescribeMissingAttachments(mail.attachments);
  if (text.empty()) return true;
  const entity::MailKey key = mail.meta->key();
  // Keeps OnDraftFilesLost from putting up a second box about the same mail.
  told_of_lost_files_.insert(key);
  MakeLostFilesBox(key, text)->ShowModal(window_->GetHandle(), EditWhenAsked(key));
  return false;
}

// Who has tried to send it, or is writing on it, knows.
void MainWindowSending::OnDraftFilesLost(const entity::MailKey& draft,
                                         const std::vector<entity::MailAttachmentPtr>& lost) {
  // The window is looked for first, so a draft that is open in one is not noted as told and can
  // still be reported once the window is closed.
  if (FindMailWriteWindow(draft) || !told_of_lost_files_.insert(draft).second) return;
  MakeLostFilesBox(draft, DescribeMissingAttachments(lost))->Show(EditWhenAsked(draft), platform::Show::kNoActivate);
}

void MainWindowSending::DidSaveToOutbox(const StoredMail& stored, const entity::MailPtr& queued,
                                        const std::string& verify_code) {
  if (!queued) {
    const entity::MailMeta& mail = *stored.mail->meta;
    return ShowFailure(mail.account_id, mail.LocalId, mail.Subject,
                       {.reason = GetStringById("STRID_SEND_MAIL_ERROR_NOT_STORED")});
  }
  // Counted when the mail is queued, whatever becomes of it; CountSuccess counts the successes
  // later.
  qx::CountWrittenMail(*queued);
  qx::Statistics::IncreaseCount("op_writemail_type_edit");
  if (MailTabPage* const page = window_->GetMailPage()) page->OnSendingStarted();
  qx::SendMail(queued, stored.association, verify_code, std::bind_front(CountSuccess, queued->meta->key()));
}

void SendMailWithoutWindow(int64_t account, int64_t mail, const std::string& verify_code) {
  if (MailWriteWindow* const writing = FindMailWriteWindow({account, mail})) return writing->ActivateWindow();
  if (current) current->SendMail({account, mail}, verify_code);
}

void CancelSending(const entity::MailKey& mail) {
  // This only posts the work, so the mail is not yet marked when the function returns.
  shared::PostTaskToDb([mail] {
    storage::AccountStorage* const storage = storage::GetAccountStorage(mail.account_id);
    if (storage && !storage::LeaveToUser(storage, mail.mail_id)) LOG(ERROR) << "A cancelled mail cannot be marked";
  });
}

void MendServers(int64_t account) {
  const cache::AccountConfigPtr config = cache::GetAccountConfig(account);
  if (config && SignsInWithOAuth(*config)) return ReverifyAccount(account);  // its servers are given
  ShowServerSettingWindow(account);
}

}  // namespace ui
