/*
 * Shows a drafted event in a short form and turns the form back into an event. DoInit finds the
 * controls, so it has to run before the other methods, which use them unchecked. SetEvent keeps
 * the whole draft in event_ and shows some of it; GetEvent starts from a copy of that draft, so
 * fields without a control pass through. The day comes from the draft, the hour from the time box.
 */
#include "ui/calendar/calendar_simple.h"

#include "ui/calendar/calendar_field.h"
#include "ui/fields/calendar_settings.h"
#include "ui/fields/calendar_util.h"
#include "ui/fields/event_draft.h"
#include "ui/fields/form_fields.h"
#include "ui/fields/time_box.h"
#include "ui/framework/global_resources.h"
#include "ui/framework/rich_edit.h"
#include "ui/framework/string_util.h"
#include "ui/framework/window_builder.h"

namespace ui {

void CalendarSimple::DoInit() {
  SetName("CalendarSimple");
  BuildBoxFromXmlCached(this, "calendar/calendar_simple.xml", [](const std::string& element) -> Control* {
    // CalendarField is made here because the shared factory gets every other element name.
    return element == "CalendarField" ? new CalendarField : CreateFormField(element);
  });
  calendar_ = static_cast<CalendarField*>(FindSubControl("choose_classify"));
  title_ = static_cast<RichEdit*>(FindSubControl("re_job"));
  date_ = static_cast<Label*>(FindSubControl("cal_date"));
  time_ = static_cast<TimeBox*>(FindSubControl("cal_time"));
  time_->SetAllDayOption(true);
}

void CalendarSimple::SetEvent(const ical::Event& event) {
  event_ = event;
  calendar_->SetCalendar(event.CalendarId);
  title_->SetText(event.Summary);
  title_->SetFocus();
  const CalendarUtil::Time start = CalendarUtil::ToLocalExploded(event.DTStart);
  // An event of one whole day ends exactly at the next midnight, and so shows as a single date.
  // From 3 May to 5 May 00:00 the end lies past 4 May 00:00, and the span is shown.
  const int64_t next_day = CalendarUtil::NextDayStart(start.year, start.month, start.day);
  date_->SetText(event.AllDay && event.GetEndTime() > next_day
                     ? CalendarUtil::FormatSpan(event.DTStart, event.GetEndTime(), true)
                     : CalendarUtil::FormatDate(start.year, start.month, start.day) + " " +
                           CalendarUtil::GetWeekdayName(start.weekday));
  time_->SetTime(event.AllDay, start.hour, start.minute);
  CalendarUtil::SetDefaultStartSlot(time_, start);
}

bool CalendarSimple::HasTitle() const {
  return !Trim(title_->GetText()).empty();
}

ical::Event CalendarSimple::GetEvent(bool default_title) const {
  ical::Event event = event_;
  event.CalendarId = calendar_->GetCalendar();
  event.Summary = Trim(title_->GetText());
  if (event.Summary.empty() && default_title) event.Summary = GetStringById("STRID_CAL_DEFAULT_TITLE");

  // As long as it was drawn; when whole days become hours, or hours become whole days, as usual.
  const CalendarUtil::Time day = CalendarUtil::ToLocalExploded(event_.DTStart);
  int hour = 0, minute = 0;
  time_->GetTime(&event.AllDay, &hour, &minute);
  // The drawn length holds only while the kind of event stays the same and the draft has a length.
  // Drawn from 10:00 to 11:30 and set to 14:00, it keeps its 5400 seconds and ends at 15:30.
  const bool is_drawn = event.AllDay == event_.AllDay && event_.DTEnd > event_.DTStart;
  event.alarms = GetUsualReminder(day, event.AllDay);
  if (event.AllDay) {
    event.DTStart = CalendarUtil::LocalTime(day.year, day.month, day.day, 0, 0, 0);
    // A drawn span keeps its own end, so an event of several days is not cut to one.
    if (!is_drawn) event.DTEnd = CalendarUtil::NextDayStart(day.year, day.month, day.day);
  } else {
    // The setting is in minutes, the times of an event in seconds.
    const int64_t usual = int64_t{GetCalendarSettings().CalendarDuration} * 60;
    const int64_t length = is_drawn ? event_.DTEnd - event_.DTStart : usual;
    event.DTStart = CalendarUtil::LocalTime(day.year, day.month, day.day, hour, minute, 0);
    event.DTEnd = event.DTStart + length;
  }
  event.TimeStamp = event.last_modified = platform::NowSeconds();
  return event;
}

}  // namespace ui
