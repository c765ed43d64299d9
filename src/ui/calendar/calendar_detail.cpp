#include "ui/calendar/calendar_detail.h"

#include <chrono>
#include <cstdlib>

#include "entity/event_text.h"
#include "entity/ical_zone.h"
#include "ui/calendar/calendar_field.h"
#include "ui/calendar/reminder_element.h"
#include "ui/fields/calendar_settings.h"
#include "ui/fields/combo_box.h"
#include "ui/fields/date_box.h"
#include "ui/fields/form_fields.h"
#include "ui/fields/time_box.h"
#include "ui/fields/time_chooser.h"
#include "ui/framework/global_resources.h"
#include "ui/framework/rich_edit.h"
#include "ui/framework/string_util.h"
#include "ui/framework/window.h"
#include "ui/framework/window_builder.h"

namespace ui {

using namespace CalendarUtil;

namespace {

int64_t ToSeconds(const Time& time) {
  return LocalTime(time.year, time.month, time.day, time.hour, time.minute, 0);
}

// By the calendar: not every day has 24 hours.
int CountDays(const Time& from, const Time& to) {
  const auto day = [](const Time& time) {
    return std::chrono::sys_days(std::chrono::year(time.year) / time.month / time.day);
  };
  return static_cast<int>((day(to) - day(from)).count());
}

bool IsMidnight(const Time& time) {
  return time.hour == 0 && time.minute == 0;
}

}  // namespace

void CalendarDetail::DoInit() {
  SetName("CalendarDetail");
  BuildBoxFromXmlCached(this, "calendar/calendar_detail.xml", [](const std::string& element) -> Control* {
    return element == "CalendarField" ? new CalendarField : CreateFormField(element);
  });
  const auto find = [this]<class T>(const char* name, T** control) {
    *control = static_cast<T*>(FindSubControl(name));
  };
  find("re_job", &title_);
  find("re_location", &location_);
  find("re_note", &note_);
  find("choose_classify", &calendar_);
  find("begin_date", &begin_date_);
  find("end_date", &end_date_);
  find("begin_time", &begin_time_);
  find("end_time", &end_time_);
  find("recycle", &repeat_box_);
  find("reminder_list", &reminder_box_);

  for (RichEdit* edit : {title_, location_, note_}) {
    edit->AttachTextChange([this](const EventArgs&) { return modified_ = true; });
  }
  calendar_->SetChangedCallback([this] { modified_ = true; });
  begin_date_->SetDateChangedCallback([this](const std::string&, const Time& date) { OnDateChanged(true, date); });
  end_date_->SetDateChangedCallback([this](const std::string&, const Time& date) { OnDateChanged(false, date); });
  const auto time_changed = [this](bool is_begin) {
    return [this, is_begin](const std::string&, bool all_day, int hour, int minute) {
      OnTimeChanged(is_begin, all_day, hour, minute);
    };
  };
  begin_time_->SetTimeChangedCallback(time_changed(true));
  end_time_->SetTimeChangedCallback(time_changed(false));
  begin_time_->SetAllDayOption(true);
  end_time_->SetAllDayOption(true);
  repeat_box_->SetSelectCallback([this](const std::string& key, const std::string&) {
    const auto kind = static_cast<RepeatKind>(std::atoi(key.c_str()));
    if (kind == repeat_) return;
    repeat_ = kind;
    repeat_chosen_ = modified_ = true;
  });
}

// From the event to the form.

void CalendarDetail::SetEvent(const ical::Event& event, int64_t occurrence_start, int64_t occurrence_end) {
  event_ = event;
  const bool shows_occurrence = event.IsRecurring() && occurrence_start > 0;
  begin_ = ToLocalExploded(shows_occurrence ? occurrence_start : event.DTStart);
  end_ = ToLocalExploded(shows_occurrence ? occurrence_end : event.GetEndTime());
  all_day_ = event.AllDay;
  if (all_day_) end_ = ToLocalExploded(PreviousDayStart(end_.year, end_.month, end_.day));
  if (CompareDate(end_, begin_) < 0) end_ = begin_;
  shown_begin_ = begin_;

  calendar_->SetCalendar(event.CalendarId);
  if (const CalendarCacheUtil::CalendarPtr stored = CalendarCacheUtil::GetCalendar(event.CalendarId);
      stored && event.Id > 0) {
    calendar_->SetAccount(stored->AccountId);
  }
  title_->SetText(event.Summary);
  location_->SetText(event.Location);
  note_->SetText(event.Description);
  title_->SetFocus();
  FillReminders();
  ShowTimes();

  std::string text, until;
  if (event.RRule.empty()) {
    repeat_ = kNoRepeat;
  } else if (!GetRRuleText(event.RRule, begin_, &text, &until, &repeat_)) {
    repeat_ = kOwnRule;
    text = shared::DescribeRecurrenceRule(event.RRule, false);
  }
  FillRepeatChoices();
  if (!text.empty()) repeat_box_->SetShownItem(std::to_string(repeat_), text);
  repeat_box_->SetEnabled(event.OriginalID == 0);
  modified_ = repeat_chosen_ = false;
}

void CalendarDetail::FillReminders() {
  const auto add = [this](const ical::Alarm* alarm) {
    auto* const element = new ReminderElement;
    reminder_box_->Add(element);
    element->SetReminder(alarm, event_);
    element->SetChangeCallback([this] { modified_ = true; });
    reminders_.push_back(element);
  };
  reminder_box_->RemoveAll();
  reminders_.clear();
  for (const ical::Alarm& alarm : event_.alarms) add(&alarm);
  if (event_.alarms.empty()) add(nullptr);
}

void CalendarDetail::FillRepeatChoices() {
  const std::pair<RepeatKind, std::string> choices[] = {
      {kNoRepeat, GetStringById("STRID_CAL_RRULE_NOT")},
      {kDaily, GetStringById("STRID_CAL_RRULE_EVERYDAY")},
      {kWorkdays, GetStringById("STRID_CAL_RRULE_WEEKDAY")},
      {kWeekly, FormatString(GetStringById("STRID_CAL_RRULE_EVERYWEEK"), GetWeekName(begin_.weekday))},
      {kMonthly, FormatString(GetStringById("STRID_CAL_RRULE_EVERYMONTH"), begin_.day)},
      {kYearly, FormatString(GetStringById("STRID_CAL_RRULE_EVERYYEAR"), begin_.month, begin_.day)},
  };
  repeat_box_->RemoveAll();
  for (const auto& [kind, text] : choices) {
    repeat_box_->AddItem(std::to_string(kind), text);
    if (kind == repeat_) repeat_box_->SetShownItem(std::to_string(kind), text);
  }
}

// While somebody edits.

void CalendarDetail::ShowTimes() {
  const bool one_day = IsSameDay(begin_, end_);
  begin_date_->SetDate(begin_);
  end_date_->SetDate(end_);
  end_date_->SetMinDate(begin_);
  begin_time_->SetTime(all_day_, begin_.hour, begin_.minute);
  end_time_->SetTime(all_day_, end_.hour, end_.minute);
  end_time_->SetFirstSlot(all_day_ ? kAllDaySlot : one_day ? TimeToSlot(begin_.hour, begin_.minute) : 0);
  SetDefaultStartSlot(begin_time_, begin_);
  SetDefaultStartSlot(end_time_, end_);
}

void CalendarDetail::DidChangeTimes() {
  modified_ = true;
  ShowTimes();
  for (ReminderElement* reminder : reminders_) reminder->SetEventDate(begin_, all_day_);
}

// On the same day still.
void CalendarDetail::EndAsUsual() {
  end_ = AddSeconds(begin_, int64_t{GetCalendarSettings().CalendarDuration} * 60);
  if (IsSameDay(begin_, end_)) return;
  end_ = begin_;
  end_.hour = 23;
  end_.minute = 59;
}

void CalendarDetail::OnDateChanged(bool is_begin, const Time& date) {
  Time& changed = is_begin ? begin_ : end_;
  changed.year = date.year;
  changed.month = date.month;
  changed.day = date.day;
  changed.weekday = date.weekday;
  if (CompareDate(begin_, end_) > 0 || (!all_day_ && CompareDateTime(begin_, end_) > 0)) {
    all_day_ ? void(end_ = begin_) : EndAsUsual();
  }
  if (is_begin && repeat_ != kOwnRule && (event_.RRule.empty() || repeat_chosen_)) FillRepeatChoices();
  DidChangeTimes();
}

void CalendarDetail::OnTimeChanged(bool is_begin, bool all_day, int hour, int minute) {
  Time& changed = is_begin ? begin_ : end_;
  if (all_day == all_day_ && (all_day || (changed.hour == hour && changed.minute == minute))) return;
  const bool was_all_day = std::exchange(all_day_, all_day);
  if (all_day) {
    begin_.hour = begin_.minute = end_.hour = end_.minute = 0;
  } else {
    changed.hour = hour;
    changed.minute = minute;
    if (was_all_day) (is_begin ? end_ : begin_).hour = hour, (is_begin ? end_ : begin_).minute = minute;
    const bool one_day = IsSameDay(begin_, end_);
    if (one_day && (is_begin || CompareDateTime(end_, begin_) < 0)) EndAsUsual();
  }
  DidChangeTimes();
}

// From the form to the event.

int64_t CalendarDetail::GetCalendar() const {
  return calendar_->GetCalendar();
}

std::string CalendarDetail::MakeRule() const {
  constexpr const char* kDays[] = {"SU", "MO", "TU", "WE", "TH", "FR", "SA"};
  switch (repeat_) {
    case kDaily:
      return "FREQ=DAILY";
    case kWorkdays:
      return "FREQ=WEEKLY;BYDAY=MO,TU,WE,TH,FR";
    case kWeekly:
      return std::string("FREQ=WEEKLY;BYDAY=") + kDays[begin_.weekday % 7];
    case kMonthly:
      return "FREQ=MONTHLY;BYMONTHDAY=" + std::to_string(begin_.day);
    case kYearly:
      return "FREQ=YEARLY";
    default:
      return "";
  }
}

ical::Event CalendarDetail::GetEvent(bool keep_date) const {
  ical::Event event = event_;
  event.Summary = Trim(title_->GetText());
  if (event.Summary.empty()) event.Summary = GetStringById("STRID_CAL_DEFAULT_TITLE");
  event.Location = Trim(location_->GetText());
  event.Description = Trim(note_->GetText());

  Time begin = begin_;
  if (keep_date) begin = ToLocalExploded(event_.DTStart);
  begin.hour = begin_.hour;
  begin.minute = begin_.minute;
  const int days = CountDays(begin_, end_);
  event.AllDay = all_day_ || (days > 0 && IsMidnight(begin_) && IsMidnight(end_));
  event.Duration.clear();
  if (all_day_) {
    event.DTStart = LocalTime(begin.year, begin.month, begin.day, 0, 0, 0);
    event.DTEnd = LocalTime(begin.year, begin.month, begin.day + days + 1, 0, 0, 0);
  } else {
    event.DTStart = ToSeconds(begin);
    event.DTEnd = LocalTime(begin.year, begin.month, begin.day + days, end_.hour, end_.minute, 0);
    if (keep_date && !event_.AllDay) {
      // The clock here may stand otherwise on the first day than on the shown one: the series moves by what was
      // changed.
      const auto minutes = [](const Time& time) { return time.hour * 60 + time.minute; };
      event.DTStart = event_.DTStart + int64_t{minutes(begin_) - minutes(shown_begin_)} * 60;
      event.DTEnd = event.DTStart + ToSeconds(end_) - ToSeconds(begin_);
    }
  }

  event.alarms.clear();
  for (const ReminderElement* element : reminders_) {
    if (ical::Alarm alarm; element->GetReminder(&alarm)) event.alarms.push_back(alarm);
  }
  if (repeat_chosen_) {
    event.ClearRecurrence();
    event.RRule = MakeRule();
    const bool has_zone = !event.TimeZone.empty() && event.TimeZone != "UTC";
    if (!event.RRule.empty() && !event.AllDay && !has_zone) event.TimeZone = ical::GetLocalZone();
  }
  event.TimeStamp = event.last_modified = platform::NowSeconds();
  return event;
}

}  // namespace ui
