/*
 * Lets a mail carry a meeting invitation. The panel is created on first use and afterwards only
 * shown or hidden, so its visibility decides whether the mail has a meeting. LoadMeeting fills it
 * from an existing mail, and BuildMeetingContent turns it, together with the recipients and the
 * subject, into the invitation held by the model.
 */
#include "model/cache/accounts.h"
#include "shared/thread_manager.h"
#include "storage/calendar/calendar_app_storage.h"
#include "ui/framework/global_resources.h"
#include "ui/mail_write_window/mail_subject.h"
#include "ui/mail_write_window/mail_write_window.h"
#include "ui/mail_write_window/meeting_panel.h"
#include "ui/tips/arrow_tip_window.h"

namespace ui {

// Also shows where it is, when it is there already.
void MailWriteWindow::ToggleMeetingPanel() {
  if (!meeting_) {
    meeting_ = new MeetingPanel(ToWeakCallback([this] { SetModified(); }));
    FindControl<Box>("box_meeting")->Add(meeting_);
  } else if (HasMeeting()) {
    meeting_->ShowEditPage(true);
    return MeetingPanelBlingBling();
  } else {
    // The panel was closed earlier and still holds the old entries, so it is emptied before it
    // appears again.
    meeting_->LoadInvitation("");
  }
  FindControl("box_meeting")->SetVisible(true);
  meeting_->ShowEditPage(true);
  SetModified();
  rows_->HideEmptyRows();
}

// A panel that exists but is hidden counts as no meeting.
bool MailWriteWindow::HasMeeting() const {
  return meeting_ && FindControl("box_meeting")->IsVisible();
}

void MailWriteWindow::MeetingPanelBlingBling() {
  constexpr int64_t kShownMs = 500;
  const auto show = [this](bool shown) {
    for (const char* name : {"blingbling_top", "blingbling_bottom"}) FindControl(name)->SetVisible(shown);
  };
  show(true);
  // The timer gets its own copy of show, since the local one is gone when the 500 ms are over.
  meeting_mark_.Start(kShownMs, [show] { show(false); });
}

void MailWriteWindow::ConfirmCloseMeeting() {
  auto* const tip = new ArrowTipWindow(ArrowWindow::kTop, ArrowWindow::kNearRight);
  if (!tip->Create({.owner = GetHandle()})) return;
  tip->SetContent(ToWeakCallback([this](int result, bool) {
                    if (result != ArrowTipWindow::kYes) return;
                    // Hiding is all that closing takes: HasMeeting turns false, and
                    // BuildMeetingContent then clears the invitation.
                    FindControl("box_meeting")->SetVisible(false);
                    SetModified();
                  }),
                  "", GetStringById("STRID_METTING_CLOSE_TIPS"), "STRID_OK", "", "STRID_CANCEL", "");
  const Rect button = FindControl("btn_close_meeting")->GetPos(), window = GetPos(true);
  // The button's place is counted from the window, the tip's from the screen: a window at 100 and
  // a button from 20 to 50 give 120 to 150.
  tip->ShowAt(
      {window.left + button.left, window.top + button.top, window.left + button.right, window.top + button.bottom});
}

// While somebody writes, one line of it is enough.
void MailWriteWindow::FoldMeetingPanel() {
  if (HasMeeting()) meeting_->ShowEditPage(false);
}

// Of a mail that is written on.
void MailWriteWindow::LoadMeeting() {
  // An invitation that is merely passed on is not opened for editing.
  const std::string text = model_->PassesInvitationOn() ? "" : model_->GetInvitation();
  if (text.empty()) return;
  // Comes first because it creates meeting_, which the next line uses.
  ToggleMeetingPanel();
  meeting_->LoadInvitation(text, model_->IsMeetingUpdate(), model_->type() == MailWriteType::ReEdit);
  if (model_->type() != MailWriteType::MeetingChange) return;
  // The user may have moved it in his calendar since. What he types meanwhile stays.
  shared::PostTaskForResult(
      shared::QX_DB,
      [account = model_->account().id, text] { return shared::CalendarAppStorage(account).MakePresent(text); },
      ToWeakCallback([this](const std::string& present) {
        // Much can happen before the answer arrives: the panel may be closed or edited, and then
        // the loaded version must not overwrite it.
        if (present.empty() || !HasMeeting() || meeting_->is_touched()) return;
        const ProgramChange change(this);
        meeting_->LoadInvitation(present, true);
        // The subject follows the calendar only if it is still exactly what the model makes of the
        // source's subject.
        const bool is_touched = subject_->GetText() != model_->MakeSubject(model_->source()->meta->Subject);
        if (!is_touched && !meeting_->title().empty()) subject_->SetText(model_->MakeSubject(meeting_->title()));
      }));
}

void MailWriteWindow::BuildMeetingContent(bool to_send) {
  if (!HasMeeting()) {
    // Clears what an earlier build or the source left, but keeps an invitation that is passed on
    // untouched.
    if (!model_->PassesInvitationOn()) model_->SetInvitation("");
    return;
  }
  constexpr int kIsRequired = 3;
  const cache::AccountConfigPtr config = cache::GetAccountConfig(model_->account().id);
  const RecipientRows::People people = rows_->GetPeople();
  std::vector<ical::Attendee> attendees;
  // Everyone in To and Cc becomes a required attendee who has yet to answer.
  for (const auto* list : {&people.to, &people.cc}) {
    for (const entity::MailAddress& person : *list) {
      attendees.push_back(
          {.Name = person.name, .Email = person.mail, .Status = ical::kNeedsAction, .Role = kIsRequired, .rsvp = true});
    }
  }
  std::string title = subject_->GetText();
  // For an update the subject is more than the title, so the title is taken out of it again.
  if (model_->IsMeetingUpdate()) title = std::string(GetMeetingTitle(title));
  model_->SetInvitation(
      meeting_->BuildInvitation(config ? config->GetSenderAddress() : "", title, std::move(attendees), to_send));
}

}  // namespace ui
