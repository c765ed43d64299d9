/*
 * Leads the user from a period to the size of its mails and on to their deletion, with `state_`
 * telling which step is on and what the OK button does. Each change of period or dates runs
 * Calculate, which makes a new manager; its answer comes back in OnCalculated. The same manager
 * then deletes in Delete, so a deletion needs a finished calculation before it. Progress and
 * result arrive through callbacks, and a server error leads to a retry.
 */
#include "ui/maintenance/batch_deletion_window.h"

#include <algorithm>

#include "engine/care/mail_size_util.h"
#include "model/cache/accounts.h"
#include "ui/fields/combo_box.h"
#include "ui/fields/date_box.h"
#include "ui/fields/form_fields.h"
#include "ui/framework/global_resources.h"
#include "ui/framework/label.h"
#include "ui/framework/progress.h"
#include "ui/framework/string_util.h"
#include "ui/msgbox/msg_box.h"
#include "ui/utils/mailbox_names.h"

namespace ui {
namespace {

constexpr int64_t kDayMs = 86'400'000;
constexpr char kSelect[] = "select";

// The fixed periods have an end but no begin: "month" means all mails that are at least 30 days
// old. For "select" the 0 days just make today the first proposal for the end.
struct Period {
  const char *key, *text_id;
  int days;  // so old the mails are at least
};
constexpr Period kPeriods[] = {
    {"all", "STRID_DELETION_DURATION_ALL", 0},         {"week", "STRID_DELETION_DURATION_WEEK", 7},
    {"month", "STRID_DELETION_DURATION_MONTH", 30},    {"month3", "STRID_DELETION_DURATION_MONTH3", 90},
    {"month6", "STRID_DELETION_DURATION_MONTH6", 180}, {"year", "STRID_DELETION_DURATION_YEAR", 365},
    {kSelect, "STRID_DELETION_DURATION_SELECT", 0}};

// An unknown key gets the first entry, "all". The projection makes strings so that the text is
// compared, not the pointers.
const Period& FindPeriod(const std::string& key) {
  const auto found = std::ranges::find(kPeriods, key, [](const Period& period) { return std::string(period.key); });
  return found == std::end(kPeriods) ? kPeriods[0] : *found;
}

// Leaves out the time of day, so that two moments of one day give the same date.
platform::CalendarTime GetDay(int64_t ms) {
  const platform::CalendarTime time = platform::ToLocal(ms);
  return {.year = time.year, .month = time.month, .day = time.day};
}

// The last second of the day, 23:59:59 local time, so that the mails of the end day itself are
// included.
int64_t GetEndOfDay(platform::CalendarTime day) {
  day.hour = 23;
  day.minute = day.second = 59;
  return platform::FromLocal(day);
}

std::string FormatDay(const platform::CalendarTime& day) {
  return FormatString("%d-%d-%d", day.year, day.month, day.day);
}

std::string FormatBytes(uint64_t bytes) {
  return qx::MailSizeUtil::FormatSize(static_cast<int64_t>(bytes));
}

}  // namespace

// The name carries the account id because ShowBatchDeletionWindow looks for an open window by it.
std::string BatchDeletionWindow::GetName(int64_t account) {
  return "BatchDeletionWindow_" + std::to_string(account);
}

BatchDeletionWindow::BatchDeletionWindow(const entity::AccountKey& account, entity::Mailboxes mailboxes,
                                         bool whole_account)
    : DialogWindow(GetName(account.id), "batch_deletion", "batch_deletion_window.xml"),
      account_(account),
      mailboxes_(std::move(mailboxes)),
      whole_account_(whole_account),
      today_(GetDay(platform::NowMs())) {}

Control* BatchDeletionWindow::CreateControl(const std::string& element) {
  return CreateFormField(element);
}

void BatchDeletionWindow::InitWindow() {
  const cache::AccountMetaPtr account = cache::GetAccountMeta(account_.id);
  const std::string address = account ? account->email : "";
  SetTextId("STRID_MBOX_MENU_BATCH_DELETE");
  FindControl<Label>("lab_account_email")
      ->SetText(whole_account_ || mailboxes_.empty()
                    ? address
                    : FormatString("%s(%s)", GetMailboxDisplayName(mailboxes_.front()), address));
  CloseOnAccountEvent(account_.id);
  for (const char* name : {"date_begin", "date_end"}) {
    auto* const box = FindControl<DateBox>(name);
    box->SetDateFormatter(FormatDay);
    box->SetMaxDate(today_);
    box->SetDateChangedCallback([this](const std::string& name, const Date& date) { OnDate(name, date); });
  }
  for (const char* name : {"op_del_server", "op_del_both"}) {
    FindControl(name)->AttachSelect([this](const EventArgs&) {
      // In the other states there is no size to choose from: during a calculation OnCalculated
      // will call UpdateSizeText itself, and after a failed one the error text must stay.
      if (state_ == kSome || state_ == kNothing) UpdateSizeText();
      return true;
    });
  }
  auto* const periods = FindControl<ComboBox>("combo_duration");
  periods->SetSelectCallback([this](const std::string& key, const std::string&) { OnPeriod(key); });
  for (const Period& period : kPeriods) periods->AddItem(period.key, GetStringById(period.text_id));
  // Comes last, since the key has to be among the items by then.
  periods->SelectItemByKey("month");
}

// The period.

void BatchDeletionWindow::OnPeriod(const std::string& key) {
  constexpr int kSelectableDays = 730;
  period_ = key;
  // Chosen on 31 July, "month" ends on 1 July, 30 days before. The begin of 730 days ago is a
  // proposal for the date boxes, which Calculate ignores for the fixed periods.
  end_ = GetDay(platform::NowMs() - FindPeriod(key).days * kDayMs);
  begin_ = GetDay(platform::NowMs() - kSelectableDays * kDayMs);
  FindControl("box_duration")->SetVisible(key == kSelect);
  if (key == kSelect) ShowDates();
  Calculate();
}

void BatchDeletionWindow::ShowDates() {
  FindControl<DateBox>("date_begin")->SetDate(begin_);
  FindControl<DateBox>("date_end")->SetDate(end_);
  // The end box cannot go before the begin. The begin box has no such limit against the end;
  // OnDate settles that case.
  FindControl<DateBox>("date_end")->SetMinDate(begin_);
}

// A begin behind the end takes the end along.
void BatchDeletionWindow::OnDate(const std::string& box, const Date& date) {
  const Date day{.year = date.year, .month = date.month, .day = date.day};
  if (box == "date_end") {
    end_ = day;
  } else {
    const int64_t moved = platform::FromLocal(day) - platform::FromLocal(begin_);
    // The end moves by as many days as the begin did, but not past today. With 1 to 10 June
    // chosen, a new begin of 15 June moves 14 days and gives 24 June as the end, or today if that
    // is earlier. The end thus stays on or after the begin.
    if (platform::FromLocal(day) > platform::FromLocal(end_)) {
      end_ = GetDay(std::min(platform::FromLocal(end_) + moved, platform::FromLocal(today_)));
    }
    begin_ = day;
    ShowDates();
  }
  Calculate();
}

std::string BatchDeletionWindow::GetPeriodText() const {
  return period_ == kSelect ? FormatDay(begin_) + " 至 " + FormatDay(end_) : GetStringById(FindPeriod(period_).text_id);
}

// How much it is.

void BatchDeletionWindow::Calculate() {
  state_ = kCalculating;
  size_both_ = size_server_ = 0;
  FindControl("ani_loading")->SetVisible(true);
  Describe(GetStringById("STRID_DELETION_CALCULATION"), false, false);
  // Has to be a step of its own: the assignment below would build the new manager before it
  // destroys the old one.
  manager_ = nullptr;  // the account is free for the next one
  // A begin of 0 leaves the fixed periods open towards the past.
  manager_ = std::make_unique<qx::MailSpaceManager>(
      account_, mailboxes_, period_ == kSelect ? platform::FromLocal(begin_) : 0, GetEndOfDay(end_));
  manager_->Prepare(ToWeakCallback(
      [this](qx::MailSpaceResult result, uint64_t both, uint64_t server) { OnCalculated(result, both, server); }));
}

void BatchDeletionWindow::OnCalculated(qx::MailSpaceResult result, uint64_t both, uint64_t server) {
  FindControl("ani_loading")->SetVisible(false);
  if (result != qx::MailSpaceResult::kDone) {
    // OK stays enabled after a failure, and in this state a click on it closes the window.
    state_ = kEnded;
    return Describe(GetStringById("STRID_DELETION_CALC_FAIL"), true, true);
  }
  size_both_ = both;
  size_server_ = server;
  UpdateSizeText();
}

void BatchDeletionWindow::UpdateSizeText() {
  const qx::MailSpaceMode mode = GetMode();
  // With a backup only the room on the server counts, with a full deletion the size of both. If
  // neither option is selected the size is 0, which ends in kNothing with OK disabled.
  const uint64_t size = mode == qx::MailSpaceMode::kBackUpAndDelete ? size_server_
                        : mode == qx::MailSpaceMode::kDelete        ? size_both_
                                                                    : 0;
  state_ = size > 0 ? kSome : kNothing;
  if (size == 0) return Describe(GetStringById("STRID_DELETION_CALC_NONE"), true, false);
  Describe(FormatString(GetStringById("STRID_DELETION_CALC_SOME"), manager_->CountMails(mode), FormatBytes(size)),
           false, true);
}

// `wrong` puts the label into its hot state, and `can_go_on` decides whether OK can be clicked.
void BatchDeletionWindow::Describe(const std::string& text, bool wrong, bool can_go_on) {
  auto* const label = FindControl<Label>("lab_describe");
  label->SetText(text);
  label->SetState(wrong ? kStateHot : kStateNormal);
  FindControl("btn_ok")->SetEnabled(can_go_on);
}

// The deletion.

qx::MailSpaceMode BatchDeletionWindow::GetMode() const {
  // Deleting on the server alone is the mode that backs up first, so that the mails remain here.
  if (FindControl<Option>("op_del_server")->IsSelected()) return qx::MailSpaceMode::kBackUpAndDelete;
  return FindControl<Option>("op_del_both")->IsSelected() ? qx::MailSpaceMode::kDelete : qx::MailSpaceMode::kNone;
}

void BatchDeletionWindow::OnClick(const std::string& name) {
  if (name == "btn_cancel") Close(1);
  if (name != "btn_ok") return;
  // Deleting both asks first, the mode with a backup starts directly, and a retry repeats the
  // deletion without a question. What is left for the last branch is kEnded, as OK is disabled or
  // hidden in the other states.
  if (state_ == kSome) {
    GetMode() == qx::MailSpaceMode::kDelete ? AskDelete() : StartDeleting();
  } else if (state_ == kCanRetry) {
    Delete();
  } else {
    Close(1);
  }
}

// They are gone for good.
void BatchDeletionWindow::AskDelete() {
  auto* const box = new MsgBox;
  box->SetTitleById("STRID_TIPS");
  box->SetSubject(
      FormatString(GetStringById("STRID_DELETION_CONFIRM"), manager_->CountMails(qx::MailSpaceMode::kDelete)));
  box->SetIconType(MsgBox::kIconWarning);
  box->SetButtonTexts("STRID_DELETE", "STRID_CANCEL", "");
  box->ShowModal(GetHandle(), ToWeakCallback([this](int result) {
                   // The answer comes later through a callback, so the state is checked again
                   // before anything is deleted.
                   if (result == MsgBox::kYes && state_ == kSome) StartDeleting();
                 }));
}

// Hides the choices for good, so that period and mode stay the same for a retry, when Delete reads
// the mode from the options again.
void BatchDeletionWindow::StartDeleting() {
  FindControl("combo_duration")->SetVisible(false);
  FindControl("box_duration")->SetVisible(false);
  FindControl("box_action")->SetVisible(false);
  FindControl("box_deletion")->SetVisible(true);
  Describe(GetPeriodText(), false, true);
  Delete();
}

// Runs for the first attempt and for each retry, so it also undoes what OnDeleted left: the error
// text, the hidden bar and the visible OK button.
void BatchDeletionWindow::Delete() {
  state_ = kDeleting;
  auto* const label = FindControl<Label>("lab_progress");
  label->SetTextId("STRID_DELETION_DELING");
  label->SetState(kStateNormal);
  FindControl("deletion_progress")->SetVisible(true);
  FindControl("btn_ok")->SetVisible(false);
  manager_->Execute(GetMode(), ToWeakCallback([this](uint64_t done, uint64_t total) { OnProgress(done, total); }),
                    ToWeakCallback([this](qx::MailSpaceResult result) { OnDeleted(result); }));
}

void BatchDeletionWindow::OnProgress(uint64_t done, uint64_t total) {
  // Kept for OnDeleted, whose result carries no size but whose success text names one.
  done_bytes_ = done;
  auto* const bar = FindControl<Progress>("deletion_progress");
  bar->SetMaxValue(static_cast<int64_t>(total));
  bar->SetValue(static_cast<double>(done));
  FindControl<Label>("lab_progress")
      ->SetText(
          FormatString("%s(%s/%s)", GetStringById("STRID_DELETION_DELING"), FormatBytes(done), FormatBytes(total)));
}

void BatchDeletionWindow::OnDeleted(qx::MailSpaceResult result) {
  const bool done = result == qx::MailSpaceResult::kDone, can_retry = result == qx::MailSpaceResult::kServerError;
  // A server error alone can be retried; success and other failures both end here, and OK then
  // closes the window.
  state_ = can_retry ? kCanRetry : kEnded;
  auto* const label = FindControl<Label>("lab_progress");
  label->SetText(done ? FormatString(GetStringById("STRID_DELETION_DEL_SUCCESS"), FormatBytes(done_bytes_))
                      : GetStringById(can_retry ? "STRID_DELETION_DEL_FAIL_CONNT" : "STRID_DELETION_DEL_FAIL_ABORT"));
  label->SetState(done ? kStateNormal : kStateHot);
  FindControl("deletion_progress")->SetVisible(false);
  // After a success there is nothing to cancel, so OK remains as the one button.
  FindControl("btn_cancel")->SetVisible(!done);
  auto* const button = FindControl<Button>("btn_ok");
  button->SetTextId(can_retry ? "STRID_RETRY" : "STRID_OK");
  button->SetVisible(true);
  button->SetFocus();
}

bool BatchDeletionWindow::OnCloseRequest() {
  // Outside a deletion the window may close without a question. During one, the request is held
  // back with true and the user decides in the box.
  if (state_ != kDeleting) return false;
  auto* const box = new MsgBox;
  box->SetTitleById("STRID_TIPS");
  box->SetSubjectById("STRID_DELETION_MSGBOX_QUERY");
  box->SetButtonTexts("STRID_OK", "", "STRID_CANCEL");
  box->ShowModal(GetHandle(), ToWeakCallback([this](int result) {
                   if (result != MsgBox::kYes) return;
                   // Set before Close, so that a further request passes the check above instead of
                   // asking again.
                   state_ = kEnded;
                   Close(1);
                 }));
  return true;
}

void ShowBatchDeletionWindow(const entity::AccountKey& account, const entity::Mailboxes& mailboxes,
                             bool whole_account) {
  // An open window for the account is brought up as it is, even if other mailboxes are passed this
  // time.
  if (DialogWindow::ActivateOpen(BatchDeletionWindow::GetName(account.id))) return;
  auto* const window = new BatchDeletionWindow(account, mailboxes, whole_account);
  if (!window->CreateOver(0)) return;
  window->CenterWindow();
  window->ShowWindow();
}

}  // namespace ui
