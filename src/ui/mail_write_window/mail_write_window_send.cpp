/*
 * Takes a mail from the send button to the hand-over to the model. Sending is one step of steps_:
 * the links to huge files are looked up, the page's text is read, and then a chain of checks runs
 * in which one that passes calls the next, down to DoSendMail. A failed check of the files, the
 * time or the receivers tells the user and ends the step. A question ends it as well; a yes
 * requests the step anew, and agreed_ lets the chain past what was answered. The model's answer
 * then closes the window or brings it back.
 */
#include "engine/usage/statistics.h"
#include "entity/account_traits.h"
#include "model/settings/config_service_manager.h"
#include "platform/base/time.h"
#include "shared/utf8.h"
#include "ui/base/windows_manager.h"
#include "ui/fields/form_fields.h"
#include "ui/framework/global_resources.h"
#include "ui/framework/label.h"
#include "ui/framework/string_util.h"
#include "ui/mail_write_window/mail_size_limit.h"
#include "ui/mail_write_window/mail_write_window.h"
#include "ui/msgbox/msg_box.h"
#include "ui/tips/arrow_tip_window.h"
#include "ui/utils/mail_window_util.h"

namespace ui {

void MailWriteWindow::SendByUser() {
  FinishTyping(this);
  // Answers hold for one press of the button. The retry in IsAgreed requests the step directly and
  // so keeps them.
  agreed_.clear();
  steps_.Request(WriteSteps::kSend);
}

// A mail must not leave with a link to a file that is gone. Who has no line sends anyhow: it waits in the outbox.
void MailWriteWindow::StartSendMail() {
  // The look-up of the links may take this long. After that the timer calls the same function as
  // the model's answer would, and the mail goes on without that answer.
  constexpr int64_t kPatienceMs = 5000;
  const auto read = content_request_.ToWeakCallback([this] { ReadMailToSend(); });  // which cancels the other one
  link_check_.Start(kPatienceMs, read);
  model_->CheckHugeLinks(read);
}

// Runs for whichever comes first, the timer or the model's answer. Both callbacks come from
// content_request_, so cancelling it voids the one still to come, which would read and check the
// mail a second time.
void MailWriteWindow::ReadMailToSend() {
  content_request_.Cancel();
  link_check_.Stop();
  const auto go_on = [this](bool ok) {
    if (ok) return CheckBeforeSendMail();
    ShowTipsBox(ExplainFailure("STRID_MAIL_WRITE_SEND_FAILED"));
    EndStep();
  };
  // A page that is not ready takes the same way as a failed read, so the step is ended there too.
  edit_ready_ ? GetMailContent(true, go_on) : go_on(false);
}

// Each failure here ends the step, so that it does not stay open behind the message.
void MailWriteWindow::CheckBeforeSendMail() {
  const auto locate = [this](bool) { view_->LocateAtAttachmentArea(); };
  if (const auto gone = model_->GetGoneHugeFiles(); !gone.empty()) {
    view_->UpdateAttachStatus(gone);
    const int count = static_cast<int>(gone.size());
    ShowErrorBeforSendMail(FormatString(GetStringById("STRID_HUGE_ATTACHMENT_GONE"), count), false, locate);
    return EndStep();
  }
  if (const int failed = model_->CountFailedHugeAttachments()) {
    ShowErrorBeforSendMail(FormatString(GetStringById("STRID_HUGE_ATTACHMENT_UPLOAD_FAILD"), failed), false, locate);
    return EndStep();
  }
  if (const int expired = model_->CountExpiredHugeAttachments(platform::NowSeconds())) {
    ShowErrorBeforSendMail(FormatString(GetStringById("STRID_HUGE_ATTACHMENT_HAVE_EXPIRE_ATTACH"), expired), false,
                           locate);
    return EndStep();
  }
  if (!IsTimedMailTimeValid()) {
    ShowTipsBox(GetStringById("STRID_MAIL_WRITE_INVALID_TIMED_MAIL_TIME"));
    return EndStep();
  }
  // A planned mail is judged again by the time at which it leaves. A huge file that expires
  // tomorrow passes the check against now, but is caught here if the mail is planned for the day
  // after. 0 stands for no plan.
  const int64_t time = FindControl("box_timed_mail")->IsVisible() ? timed_panel_->GetScheduledTime() : 0;
  if (const int expiring = model_->CountExpiredHugeAttachments(time)) {
    ShowErrorBeforSendMail(FormatString(GetStringById("STRID_HUGE_ATTACHMENT_EXPIRES_FIRST"), expiring), false, locate);
    return EndStep();
  }
  std::string problem;
  if (!CheckAttachValidity(&problem)) {
    ShowErrorBeforSendMail(problem, false, {});
    return EndStep();
  }
  // CheckReceivers shows its message but leaves the step open, so it is ended here. The questions
  // from CheckSubject on end it in IsAgreed.
  CheckReceivers() ? CheckSubject() : EndStep();
}

// The page marks those that are missing.
bool MailWriteWindow::CheckAttachValidity(std::string* problem) {
  constexpr int kLongestName = 20;
  std::vector<std::pair<int64_t, MailWriteView::FileStatus>> states;
  std::string first;
  int count = 0;
  // The page gets a state for each file, also for those that are there, but it is told only if at
  // least one is missing. The name of the first missing one is kept for the text.
  for (const entity::MailAttachmentPtr& file : model_->mail().attachments) {
    const bool missing = model_->IsMissing(*file);
    states.emplace_back(file->LocalId, missing ? MailWriteView::kFileMissing : MailWriteView::kFileThere);
    if (missing && count++ == 0) first = file->Name;
  }
  if (count == 0) return true;
  view_->UpdateAttachStatus(states);
  const char* const text = count == 1 ? "STRID_MAIL_WRITE_ATTACH_IS_INVALID2" : "STRID_MAIL_WRITE_ATTACH_IS_INVALID1";
  *problem = FormatString(GetStringById(text), shared::Utf16Prefix(first, kLongestName), count);
  return false;
}

bool MailWriteWindow::CheckReceivers() {
  rows_->ConvertTypedText();  // an address that was typed last, also while the page was read
  std::string broken;
  // Counted after the conversion, or a mail whose one receiver is still plain text could seem to
  // have none.
  const int count = rows_->GetCount();
  // Two broken addresses read as "a;b": the separator goes before each one but the first.
  for (const std::string& text : rows_->GetBroken()) broken += (broken.empty() ? "" : ";") + text;
  if (count == 0) {
    ShowErrorBeforSendMail(GetStringById("STRID_MAIL_WRITE_CONTACT_EMPTY"), false, [this](bool) { SetInitialFocus(); });
  } else if (!broken.empty()) {
    ShowErrorBeforSendMail(GetStringById("STRID_MAIL_WRITE_RECEIVER") + "[" + broken + "]" +
                               GetStringById("STRID_MAIL_WRITE_CONTACT_ERROR"),
                           false, [this](bool) { rows_->ShowBroken(); });
  }
  return count != 0 && broken.empty();
}

void MailWriteWindow::CheckSubject() {
  if (Trim(subject_->GetText()).empty()) {
    // If this returns false, IsAgreed has ended the step already, so a plain return is enough.
    if (!IsAgreed(GetStringById("STRID_MAIL_WRITE_SUBJECT_EMPTY"), [this] { subject_->SetFocus(); })) return;
    subject_->SetText("");  // blanks are none
  }
  CheckAttachmentMentioned();
}

void MailWriteWindow::CheckAttachmentMentioned() {
  const std::string subject = subject_->GetText();
  const bool answers = model_->type() == MailWriteType::Reply || model_->type() == MailWriteType::ReplyAll;
  if (answers && (subject.contains("附件") || subject.contains("attachment"))) speaks_of_attachment_ = true;
  const bool lacks_one = speaks_of_attachment_ && model_->HasNoAttachment();
  // IsAgreed ends the step when it has to ask, so it must stay behind the && and be reached only
  // if an attachment is lacking.
  if (lacks_one && !IsAgreed(GetStringById("STRID_MAIL_WRITE_REFER_TO_ATTACHMENT"), [] {})) return;
  CheckPicturesAndSize();
}

void MailWriteWindow::CheckPicturesAndSize() {
  const int64_t account = model_->account().id;
  if (lost_pictures_ > 0 && !IsAgreed(GetStringById("STRID_MAIL_WRITE_LOST_PICTURES"), [] {})) return;
  // The total is compared only where NamesSizeLimit says that the account has a limit.
  const bool is_too_large = NamesSizeLimit(account) && IsOverSizeLimit(account, model_->GetAttachmentTotal());
  if (is_too_large && !IsAgreed(DescribeSizeLimit(account), [] {})) return;
  if (CheckHugeUploads()) DoSendMail();
}

// Asks once for each sending. What is written is still saved by itself while the question is open; then the mail is
// read and checked anew.
bool MailWriteWindow::IsAgreed(const std::string& question, std::function<void()> refused) {
  // The text of the question is the key, so one that is worded otherwise is asked anew.
  if (agreed_.contains(question)) return true;
  EndStep();
  ShowErrorBeforSendMail(question, true, [this, question, refused = std::move(refused)](bool yes) {
    if (!yes) return refused();
    agreed_.insert(question);
    // The chain starts from the links again. With an empty subject and a lost picture, and nothing
    // else wrong, the first run stops at the subject, the second at the picture, and the third
    // hands the mail over.
    steps_.Request(WriteSteps::kSend);
  });
  return false;
}

void MailWriteWindow::DoSendMail() {
  snapshots_.Pause();
  // The header has to be in the model before it sends; the text was read by GetMailContent earlier
  // in the chain.
  RefreshMail(true);
  SaveWindowPos();
  // Stays set until DidSendMail, for as long as the window is hidden and the outcome is open.
  handing_over_ = true;
  ShowWindow(false);
  model_->Send(ToWeakCallback([this](bool handed_over) { DidSendMail(handed_over); }));
}

// sent_ is told of both outcomes. After a failure the window returns, a pending saving is answered
// with false and the step ends. After a success the step is left as it is, because the window
// closes.
void MailWriteWindow::DidSendMail(bool handed_over) {
  handing_over_ = false;
  if (sent_) sent_(handed_over);
  if (!handed_over) {
    ShowWindow(true);
    ShowTipsBox(ExplainFailure("STRID_MAIL_WRITE_SEND_FAILED"));
    AnswerSaving(false);
    return EndStep();
  }
  qx::Statistics::IncreaseCount("op_writemail_succeed_count");
  if (changed_for_files_) qx::Statistics::IncreaseCount("switch_to_rorav_for_attach");
  if (HasMeeting()) qx::Statistics::IncreaseCount("op_send_meeting_count");
  if (FindControl("box_timed_mail")->IsVisible()) {
    // Where the server does not send at the planned time by itself, the user gets a reminder
    // below.
    const bool by_server = entity::TraitsOf(model_->account().kind).sends_at_time;
    qx::Statistics::IncreaseCount(by_server ? "stat_schedule_mail_rorav_count" : "stat_schedule_mail_not_rorav_count");
    qx::Statistics::SetValue(by_server ? "op_schedule_mail_rorav" : "op_schedule_mail_not_rorav", true);
    if (!by_server) ShowTimedMailRemind();
  }
  discard_ = true;
  AnswerSaving(true);
  CloseWindow();
}

// A mail without a plan passes. Otherwise the time must lie at least three minutes ahead, in whole
// seconds: at 12:00:00, 12:03:00 passes and 12:02:59 does not.
bool MailWriteWindow::IsTimedMailTimeValid() const {
  constexpr int64_t kLeastSeconds = 180;
  return !FindControl("box_timed_mail")->IsVisible() ||
         timed_panel_->GetScheduledTime() >= platform::NowMs() / 1000 + kLeastSeconds;
}

// It outlives this window.
void MailWriteWindow::ShowTimedMailRemind() {
  // One string serves as the window's id and as the text of its check box. By the id a second
  // planned mail finds the open box and brings it to the front instead of adding another.
  constexpr char kId[] = "STRID_TIMED_NO_REMIND_NEXT_TIME";
  if (!config::GetAppBool("TimedMailRemind")) return;
  if (auto* const open = WindowsManager::GetInstance()->FindWindow<MsgBox>(kId)) return open->ActivateWindow();
  auto* const box = new MsgBox;
  box->SetWindowId(kId);
  box->SetTitleById("STRID_TIPS");
  box->SetSubjectById("STRID_TIMED_SAVE_DRAFT_BEFORE_SEND");
  box->SetButtonTexts("STRID_OK", "", "");
  // Captures nothing, as the write window may be gone when the box is ticked. A tick stores false,
  // and the test at the top then keeps the box away the next time.
  box->SetCheckBox(kId, "", [](bool checked) { config::SetAppBool("TimedMailRemind", !checked); });
  box->Show();
}

// The mail as the window shows it, but for the text.
void MailWriteWindow::RefreshMail(bool to_send) {
  entity::MailMeta& meta = model_->meta();
  const std::string sender = GetSenderAddress();
  bool is_alias = false;
  meta.Froms = {"", sender};
  GetSenderDisplayName(meta.account_id, sender, &meta.Froms.name, &is_alias);
  meta.Subject = subject_->GetText();
  RecipientRows::People people = rows_->GetPeople(!to_send);
  meta.Tos = std::move(people.to);
  meta.Ccs = std::move(people.cc);
  meta.Bccs = std::move(people.bcc);
  meta.ShowOneRcpt = rows_->IsSeparate();
  BuildMeetingContent(to_send);
  // Both dates carry the planned time where there is one. The panel counts in seconds and the mail
  // in milliseconds, so 1700000000 becomes 1700000000000.
  meta.OrigDate = meta.ReceivedDate = platform::NowMs();
  const bool later = FindControl("box_timed_mail")->IsVisible();
  if (later) meta.OrigDate = meta.ReceivedDate = timed_panel_->GetScheduledTime() * 1000;
  meta.SetScheduleDelivery(later);
  const bool wants_receipt = FindControl<CheckBox>("checkbox_read_receipt")->IsSelected();
  // An unticked box empties the list, so that a receipt asked for in an earlier refresh does not
  // stay.
  meta.DispositionNotifycationTos = wants_receipt ? std::vector{meta.Froms} : std::vector<entity::MailAddress>();
}

void MailWriteWindow::ShowErrorBeforSendMail(const std::string& text, bool asks,
                                             std::function<void(bool yes)> answered) {
  ActivateWindow();
  auto* const tip = new ArrowTipWindow(ArrowWindow::kTop, ArrowWindow::kNearLeft);
  // Without a window for the tip the answer is no at once, so a caller must be ready for answered
  // to run before this function returns.
  if (!tip->Create({.owner = GetHandle()})) {
    if (answered) answered(false);  // it ends the step
    return;
  }
  tip->SetContent(ToWeakCallback([answered = std::move(answered)](int result, bool) {
                    if (answered) answered(result == ArrowTipWindow::kYes);
                  }),
                  "", text, "STRID_OK", "", asks ? "STRID_CANCEL" : "", "");
  // The button's place is relative to the window: with the window at 100 and the button at 20, the
  // target of the tip starts at 120.
  const Rect button = FindControl("btnbox_send")->GetPos();
  const Rect window = GetPos(true);
  tip->ShowAt(
      {window.left + button.left, window.top + button.top, window.left + button.right, window.top + button.bottom});
}

}  // namespace ui
