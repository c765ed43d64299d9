/*
 * Shows a stored event in a bubble and starts what the user does with it there.
 * ShowEventLookWindow loads the event first and makes the bubble from it; InitContent then fills
 * the controls once, so later changes to the event do not appear. Edit and delete both close the
 * bubble before they go on with the occurrence it was opened for, and deleting from a series first
 * asks what is meant.
 */
#include "ui/calendar/calendar_look_window.h"

#include "entity/event_text.h"
#include "entity/series_change.h"
#include "shared/visible_text.h"
#include "ui/base/main_window_base.h"
#include "ui/calendar/calendar_edit_window.h"
#include "ui/calendar/calendar_prompts.h"
#include "ui/calendar/event_bubble.h"
#include "ui/calendar/event_changes.h"
#include "ui/fields/calendar_util.h"
#include "ui/framework/global_resources.h"
#include "ui/framework/label.h"
#include "ui/framework/window_builder.h"

namespace ui {

CalendarLookWindow::CalendarLookWindow(const ical::Event& event, int64_t occurrence_start, int64_t occurrence_end,
                                       Direction side, Position position)
    : ArrowWindow(side, position),
      event_(event),
      occurrence_start_(occurrence_start),
      occurrence_end_(occurrence_end) {}

void CalendarLookWindow::InitContent() {
  BuildBoxFromXml(content_box_, "calendar/calendar_look_window.xml");
  content_box_->AttachBubbledEvent(kEventClick, [this](const EventArgs& args) {
    OnClick(args.sender->GetName());
    return true;
  });
  FindControl("cal_classify")->SetBkColorValue(CalendarUtil::GetCalendarColor(event_.CalendarId));
  FindControl<Label>("cal_title")->SetText(CalendarUtil::GetTitle(event_));
  // With and_following set the event counts as part of a series even if IsRecurring is false. The
  // times are then those of the occurrence: in a series that began on the 1st, a click on the 15th
  // shows the 15th, where DTStart would give the 1st.
  const bool recurs = event_.IsRecurring() || event_.and_following;
  FindControl<Label>("cal_duration")
      ->SetText(CalendarUtil::FormatSpan(recurs ? occurrence_start_ : event_.DTStart,
                                         recurs ? occurrence_end_ : event_.GetEndTime(), event_.AllDay));
  // Each of these labels needs a row named after it in the layout, as cal_note has cal_note_row:
  // an empty text hides the row and not just the label.
  const auto show_text = [this](const char* name, const std::string& text) {
    auto* const label = FindControl<Label>(name);
    label->SetText(text);
    label->SetToolTipText(text);
    FindControl(std::string(name) + "_row")->SetVisible(!text.empty());
  };
  const bool is_cancelled = event_.Status == ical::kCancelledEvent,
             is_open = event_.SelfAttendeeStatus == ical::kNeedsAction;
  // Cancelled comes before unanswered when both hold. When neither does, the label still gets the
  // second text, but is hidden.
  FindControl<Label>("cal_state")
      ->SetText(GetStringById(is_cancelled ? "STRID_CAL_CANCELLED" : "STRID_CAL_UNANSWERED"));
  FindControl("cal_state")->SetVisible(is_cancelled || is_open);
  show_text("cal_repeat", shared::DescribeRecurrenceRule(shared::GetRuleHere(event_), true));
  std::string reminders;
  // The separator goes before every reminder but the first, so two give "A、B" and none leaves the
  // text empty, which hides the row.
  for (const ical::Alarm& alarm : event_.alarms) {
    CalendarUtil::ReminderPreset preset;
    reminders += (reminders.empty() ? "" : "、") + CalendarUtil::ReminderToText(alarm, &preset);
  }
  show_text("cal_reminder", reminders);
  const CalendarCacheUtil::CalendarPtr calendar = CalendarCacheUtil::GetCalendar(event_.CalendarId);
  show_text("cal_calendar", calendar ? calendar->DisplayName : "");
  show_text("cal_location", shared::KeepVisibleLine(event_.Location));
  show_text("cal_note", event_.Description);
  // A festival calendar allows neither, so both buttons go and the tip stands instead. One right
  // alone is enough to hide the tip.
  const auto may = CalendarUtil::GetEventPermissionById(event_.CalendarId);
  FindControl("btn_delete")->SetVisible(may.remove);
  FindControl("btn_edit")->SetVisible(may.modify);
  FindControl("tip_text")->SetVisible(!may.remove && !may.modify);
}

void CalendarLookWindow::OnClick(const std::string& name) {
  if (name == "btn_delete") return Delete();
  if (name != "btn_edit") return;
  // The members are still read after this call, here and in Delete, so Close must not destroy the
  // window at once.
  Close(1);
  ShowEventEditWindow(event_, occurrence_start_, occurrence_end_);
}

void CalendarLookWindow::Delete() {
  Close(1);
  if (!event_.IsRecurring() && !event_.and_following) return RemoveWithWayBack(event_.Id, 0, false);
  // Over the main window, which waits for the answer: a bubble would hold only itself.
  ShowRecurrenceChoice(GetMainWindow()->GetHandle(), false,
                       [event = event_.Id, start = occurrence_start_](RecurrenceAnswer answer) {
                         // The id and the start are captured as copies, because the bubble is
                         // closed by the time the answer comes.
                         if (answer != kNoChoice) RemoveWithWayBack(event, start, answer == kWholeSeries);
                       });
}

// The visibility of the button stands for the right to delete, so the key can do no more than the
// mouse.
bool CalendarLookWindow::OnKey(const platform::KeyEvent& event) {
  // As on the event in the calendar, which was clicked.
  if (event.down && event.key == platform::kKeyDelete && FindControl("btn_delete")->IsVisible()) {
    // A held key is swallowed, but only its first press deletes.
    if (!event.repeated) Delete();
    return true;
  }
  return OnShortcut(event) || ArrowWindow::OnKey(event);
}

void CalendarLookWindow::OnFocus(bool focused) {
  // In this case the loss of focus passes over ArrowWindow's own handling and goes straight to
  // WindowEx.
  if (!focused && TakesFocusBack()) return WindowEx::OnFocus(focused);
  ArrowWindow::OnFocus(focused);
}

void ShowEventLookWindow(int64_t id, int64_t occurrence_start, int64_t occurrence_end, const Rect& anchor,
                         const Rect& bounds) {
  LoadEvent(id, [=](const ical::Event& event) {
    ShowEventBubble<CalendarLookWindow>(anchor, bounds, event, occurrence_start, occurrence_end);
  });
}

}  // namespace ui
