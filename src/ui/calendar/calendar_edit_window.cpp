/*
 * Runs the two windows in which an event is written, a small bubble and a full dialog, and hands
 * the event from their forms to be stored. The bubble also saves when it loses the focus, and
 * closes without waiting for the result; if storing fails, the dialog opens with the same event.
 * The dialog stays open until it knows the result, and for a changed event of a series it first
 * asks how much of the series is meant. The flags done_ and saving_ keep a further key, click or
 * loss of focus from storing the event twice.
 */
#include "ui/calendar/calendar_edit_window.h"

#include "platform/base/log.h"
#include "platform/window/screen.h"
#include "shared/thread_manager.h"
#include "storage/calendar/calendar_provider.h"
#include "ui/base/main_window_base.h"
#include "ui/calendar/calendar_detail.h"
#include "ui/calendar/calendar_prompts.h"
#include "ui/calendar/calendar_simple.h"
#include "ui/calendar/event_bubble.h"
#include "ui/calendar/event_changes.h"
#include "ui/fields/calendar_util.h"
#include "ui/fields/drop_down_field.h"
#include "ui/fields/form_fields.h"
#include "ui/fields/time_box.h"
#include "ui/framework/global_resources.h"
#include "ui/framework/label.h"
#include "ui/framework/rich_edit.h"
#include "ui/toast/toast_window.h"

namespace ui {
namespace {

// Return saves, but it presses the button to which the keys have led, and begins a line of the notes.
bool IsSavingKey(const Window& window, const platform::KeyEvent& event) {
  const Control* const focus = window.GetFocusControl();
  const auto* const edit = dynamic_cast<const RichEdit*>(focus);
  // Only the first press counts, not the repeats of a key that is held down. With no focus at all
  // Return saves too.
  return event.down && !event.repeated && event.key == platform::kKeyReturn &&
         (!focus || (edit && !edit->IsMultiLine()));
}

}  // namespace

// The bubble.

CalendarBubble::CalendarBubble(const ical::Event& event, Direction side, Position position)
    : ArrowWindow(side, position), event_(event) {}

void CalendarBubble::InitContent() {
  form_ = new CalendarSimple;
  content_box_->Add(form_);
  form_->SetEvent(event_);
  form_->AttachBubbledEvent(kEventClick, [this](const EventArgs& args) {
    OnClick(args.sender->GetName());
    return true;
  });
  // lparam tells opening from closing. OnFocus needs to know it, because an open list takes the
  // focus although the user has not left the bubble.
  form_->AttachBubbledEvent(kEventNotify, [this](const EventArgs& args) {
    if (args.wparam == kNotifyDropDown) OnDropDown(args.lparam != 0);
    return true;
  });
}

void CalendarBubble::OnClick(const std::string& name) {
  if (name == "btn_edit_event") Save();
  if (name != "btn_cancel" && name != "btn_more_info") return;
  // Set before Close, or the loss of focus that comes with closing would make OnFocus save what
  // was just cancelled.
  if (std::exchange(done_, true)) return;
  Close(1);
  CalendarUtil::RefreshCalendarEvents();  // nothing is marked any more
  if (name == "btn_more_info") {
    // The event is read now and kept in the task, because the form may be gone when the task runs.
    // The dialog opens only after this click has been dealt with.
    shared::PostTaskToMain([event = form_->GetEvent(false)] { ShowEventEditWindow(event, 0, 0); });
  }
}

// What could not be stored comes back in the dialog.
void CalendarBubble::Save() {
  if (std::exchange(done_, true)) return;
  FinishTyping(this);
  const ical::Event event = form_->GetEvent(true);
  // The callback holds a copy of the event and not the bubble, which is closed below and may no
  // longer exist when the result arrives.
  SaveEvent(event, event.CalendarId, [event](bool saved) {
    if (saved) return;
    ShowEventEditWindow(event, 0, 0);
    if (GetMainWindow()) ShowToast(GetMainWindow()->GetHandle(), ToastWindow::kIconError, "STRID_CAL_SAVE_FAILED");
  });
  Close(1);
}

void CalendarBubble::OnFocus(bool focused) {
  // The focus has only gone to a list or is about to return, so the handling in ArrowWindow is
  // passed over and nothing is saved.
  if (!focused && (drop_down_open_ || TakesFocusBack())) return WindowEx::OnFocus(focused);
  // Leaving the bubble keeps an event that has a title and drops one without. Either way done_ is
  // set afterwards, so later keys and clicks have no effect.
  if (!focused && !done_ && form_->HasTitle()) Save();
  if (!focused) done_ = true;
  ArrowWindow::OnFocus(focused);
}

void CalendarBubble::OnDropDown(bool open) {
  drop_down_open_ = open;
  // Stopped in both cases, so that a list opened again within the 200 ms is not judged by the
  // closing of the one before.
  after_drop_down_.Stop();
  if (open) return;
  constexpr int64_t kSettleMs = 200;  // the focus comes back a moment later
  after_drop_down_.Start(kSettleMs, [this] {
    // If another window is active by now, the user went elsewhere while the list was open. The
    // loss of focus that OnFocus passed over then is made up for here.
    if (platform::GetActiveWindow() != GetHandle()) OnFocus(false);
  });
}

bool CalendarBubble::OnKey(const platform::KeyEvent& event) {
  // While a list of times is open, Return and Escape are meant for it and must neither save nor
  // cancel the event.
  if (TimeBox::HasOpenList(*this)) return ArrowWindow::OnKey(event);
  if (IsSavingKey(*this, event)) {
    Save();
    return true;
  }
  // The exchange stands last, so that only Escape sets done_. It is set before the key goes on to
  // the base class, so that closing does not save through OnFocus.
  if (event.down && event.key == platform::kKeyEscape && !std::exchange(done_, true)) {
    CalendarUtil::RefreshCalendarEvents();
  }
  return OnShortcut(event) || ArrowWindow::OnKey(event);
}

void ShowEventEditBubble(const Rect& anchor, const Rect& bounds, const ical::Event& event) {
  ShowEventBubble<CalendarBubble>(anchor, bounds, event);
}

// The dialog.

CalendarEditWindow::CalendarEditWindow(const ical::Event& event, int64_t occurrence_start, int64_t occurrence_end,
                                       const std::vector<ical::Event>& changed)
    : DialogWindow(kName, "calendar", "calendar_edit_window.xml"),
      event_(event),
      occurrence_start_(occurrence_start),
      occurrence_end_(occurrence_end),
      changed_(changed) {
  // CalendarId is the calendar in which the event is stored, so removing one that is merely chosen
  // in the form does not close the dialog. A new event is not stored yet and stays open in any
  // case.
  calendars_.OnCalendarRemoved = [this](int64_t calendar) {
    if (event_.Id > 0 && event_.CalendarId == calendar) Close(1);
  };
  calendars_.OnEventRemoved = [this](int64_t event) {
    if (event_.Id > 0 && event_.Id == event) Close(1);
  };
}

Control* CalendarEditWindow::CreateControl(const std::string& element) {
  // Sets form_ as a side effect when the XML names the element, which must have happened before
  // InitWindow uses it.
  return element == "CalendarDetail" ? form_ = new CalendarDetail : nullptr;
}

void CalendarEditWindow::InitWindow() {
  const bool is_new = event_.Id <= 0;
  const std::string title = GetStringById(is_new ? "STRID_CAL_DEFAULT_TITLE" : "STRID_CAL_EDIT_TITLE");
  platform::SetTitle(GetHandle(), title);
  FindControl<Label>("title")->SetText(title);
  FindControl<Button>("btn_edit_event")->SetTextId(is_new ? "STRID_CAL_EDIT_NEW" : "STRID_CAL_EDIT_SAVE");
  // Filled before anything is measured, since the height depends on what the event shows.
  form_->SetEvent(event_, occurrence_start_, occurrence_end_);
  // As large as this event needs it, before it is centred. On a small screen the form scrolls.
  const Rect place = GetPos(true);
  Control* const form = FindControl("room");
  // The height of everything except the form. If the window wants 700 and the form 560 of it, 140
  // remain, and on a work area 800 high the form may take 660, which is then unscaled.
  const int others = GetInitSize().height - form->EstimateSize(GetInitSize()).height;
  form->SetMaxHeight(UnscaleInt(platform::GetMonitorAt(place).work_area.height() - others));
  // Asked again because the limit just set may have made the window lower.
  const Size size = GetInitSize();
  SetPos({place.left, place.top, place.left + size.width, place.top + size.height}, true);
}

void CalendarEditWindow::OnClick(const std::string& name) {
  if (name == "btn_edit_event") Save();
  if (name == "btn_cancel") Close(1);
}

void CalendarEditWindow::Save() {
  if (saving_) return;
  FinishTyping(this);
  // A stored event that was not changed needs neither the question nor a save. A new one goes on
  // even when untouched, as it does not exist yet.
  if (event_.Id > 0 && !form_->IsModified()) return Close(1);
  // kNoChoice means here that there was nothing to ask, and SaveAs then stores the event as it
  // stands in the form. As an answer to the question below it means that the user backed out, and
  // nothing is saved.
  if (event_.Id <= 0 || (!event_.IsRecurring() && !event_.and_following)) return SaveAs(kNoChoice);
  // The dialog can close while the question is open, for example when the event is removed, so the
  // callback must not keep a bare pointer to it.
  ShowRecurrenceChoice(GetHandle(), true, ToWeakCallback([this](RecurrenceAnswer answer) {
                         if (answer != kNoChoice) SaveAs(answer);
                       }));
}

void CalendarEditWindow::SaveAs(int answer) {
  // Disabling the button is not enough, because Return reaches Save without it.
  saving_ = true;
  FindControl("btn_edit_event")->SetEnabled(false);
  const auto done = ToWeakCallback([this](bool saved) { DidSave(saved); });
  const ical::Event event = form_->GetEvent(answer == kWholeSeries);
  // occurrence_start_ is the start with which the dialog was opened, so it still names the right
  // occurrence after the user has moved it. The chosen calendar goes separately, since the event's
  // CalendarId still says where it is stored.
  answer == kOnlyThis ? SaveOccurrence(event, occurrence_start_, form_->GetCalendar(), done)
                      : SaveEvent(event, form_->GetCalendar(), done, event_, changed_);
}

// After a failure the form keeps all that was typed, and the user can save again.
void CalendarEditWindow::DidSave(bool saved) {
  if (saved) return Close(1);
  saving_ = false;
  FindControl("btn_edit_event")->SetEnabled(true);
  ShowToast(GetHandle(), ToastWindow::kIconError, "STRID_CAL_SAVE_FAILED");
}

bool CalendarEditWindow::OnKey(const platform::KeyEvent& event) {
  // Goes straight to WindowEx, so that the keys of DialogWindow do not act while the list is open.
  if (TimeBox::HasOpenList(*this)) return WindowEx::OnKey(event);
  if (IsSavingKey(*this, event)) {
    Save();
    return true;
  }
  return DialogWindow::OnKey(event);
}

void ShowEventEditWindow(const ical::Event& event, int64_t occurrence_start, int64_t occurrence_end,
                         const std::vector<ical::Event>& changed) {
  // One dialog at a time: if one is open already, the event given here is not shown.
  if (DialogWindow::ActivateOpen(CalendarEditWindow::kName) || !GetMainWindow()) return;
  auto* const window = new CalendarEditWindow(event, occurrence_start, occurrence_end, changed);
  if (window->CreateOver(GetMainWindow()->GetHandle())) window->ShowAsModal();
}

void ShowEventEditWindowEx(int64_t id, int64_t occurrence_start, int64_t occurrence_end) {
  // The times are captured by value, since the event may arrive after this function has returned.
  LoadEvent(id, [=](const ical::Event& event) { ShowEventEditWindow(event, occurrence_start, occurrence_end); });
}

}  // namespace ui
