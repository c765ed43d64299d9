/*
 * Keeps the begin, end and repetition of one event in agreement while it is edited, then turns
 * them back into stored fields. Load comes first: it splits the shown times into clock fields and
 * remembers their exact seconds. The Change and Choose methods work on those fields and set
 * times_changed_ or repeat_chosen_, and Write uses these two flags to decide what is made anew and
 * what is copied from the loaded event. Days and lengths are reckoned on clock fields read as if
 * they were UTC; LocalTime turns them into real seconds at the end.
 */
#include "ui/fields/event_draft.h"

#include <algorithm>

#include "entity/event_text.h"
#include "entity/ical_event_text.h"
#include "entity/ical_recurrence.h"
#include "entity/ical_zone.h"
#include "entity/series_change.h"
#include "platform/base/time.h"
#include "ui/fields/calendar_settings.h"
#include "ui/fields/time_chooser.h"
#include "ui/framework/global_resources.h"
#include "ui/framework/string_util.h"

namespace ui {

using namespace CalendarUtil;

namespace {

constexpr int64_t kMinutesOfDay = 24 * 60;

// Minutes by the clock: not every day has 24 hours.
int64_t CountMinutes(const Time& time) {
  // Read as if it were UTC, 01:00 to 04:00 is 180 minutes even on a day when the clocks change.
  return platform::FromUtc(time) / 60'000;
}

int64_t CountDays(const Time& from, const Time& to) {
  // The clock time is dropped first, so 23:00 to 01:00 counts as one day although two hours lie
  // between.
  const auto day = [](const Time& time) {
    return platform::FromUtc({.year = time.year, .month = time.month, .day = time.day}) / 86'400'000;
  };
  return day(to) - day(from);
}

Time AddMinutes(const Time& time, int64_t minutes) {
  return platform::ToUtc(platform::FromUtc(time) + minutes * 60'000);
}

bool IsMidnight(const Time& time) {
  return time.hour == 0 && time.minute == 0;
}

int64_t ToSeconds(const Time& time) {
  return LocalTime(time.year, time.month, time.day, time.hour, time.minute, 0);
}

// days_later may lead past the end of the month; LocalTime has to carry that over.
int64_t GetMidnight(const Time& day, int days_later = 0) {
  return LocalTime(day.year, day.month, day.day + days_later, 0, 0, 0);
}

// A moment in UTC, or a date.
std::optional<Time> ReadLastDay(const std::string& until) {
  // No text means no last day, and text that cannot be parsed ends the same way.
  if (until.empty()) return std::nullopt;
  const std::optional<int64_t> time = ical::ParseTimeText(until, "");
  return time ? std::optional(ToLocalExploded(*time)) : std::nullopt;
}

// What none of the choices says.
bool IsUnusual(const std::string& rule) {
  const std::optional<ical::RecurrenceRule> read = ical::ParseRecurrenceRule(rule);
  const bool names_weekdays = read && !read->days.empty();
  // A rule that cannot be parsed counts as unusual, too. FREQ=WEEKLY;BYDAY=MO passes as usual;
  // BYDAY=MO,WE does not, since several weekdays must contain Monday to Friday in just this order.
  return !read || read->count != 0 || !read->set_positions.empty() || read->month_days.size() > 1 ||
         (!read->month_days.empty() && read->month_days.front() < 0) ||
         (read->days.size() > 1 && !rule.contains("MO,TU,WE,TH,FR")) ||
         (names_weekdays && read->frequency != ical::RecurrenceRule::kWeekly);
}

}  // namespace

std::vector<ical::Alarm> GetUsualReminder(const Time& begin, bool all_day) {
  constexpr int kNineOClock = 9;
  if (!all_day) {
    // An offset in seconds, negative because it lies before the begin: a setting of 15 gives -900.
    return {{.Timestamp = -int64_t{GetCalendarSettings().EventStartTime} * 60, .TriggerType = ical::kFromStart}};
  }
  // The earlier day is tried first, and the first nine o'clock still ahead wins. On the first of a
  // month begin.day - 1 is 0, which LocalTime has to take as the last day of the month before.
  for (const int day : {begin.day - 1, begin.day}) {
    const int64_t time = LocalTime(begin.year, begin.month, day, kNineOClock, 0, 0);
    if (time > platform::NowSeconds()) return {{.Timestamp = time, .TriggerType = ical::kAtTime}};
  }
  return {};
}

int64_t MoveAlong(int64_t time, const Time& old_begin, const Time& begin) {
  // The shift is added to clock fields, not to seconds, so 09:00 stays 09:00 when the event moves
  // by whole days across a change of the clocks.
  return ToSeconds(AddMinutes(ToLocalExploded(time), CountMinutes(begin) - CountMinutes(old_begin)));
}

void EventDraft::Load(const ical::Event& event, int64_t occurrence_start, int64_t occurrence_end) {
  event_ = event;
  const bool shows_occurrence = (event.IsRecurring() || event.and_following) && occurrence_start > 0;
  shown_start_ = shows_occurrence ? occurrence_start : event.DTStart;
  shown_end_ = shows_occurrence ? occurrence_end : event.GetEndTime();
  begin_ = ToLocalExploded(shown_start_);
  end_ = ToLocalExploded(shown_end_);
  all_day_ = event.AllDay;
  if (all_day_) {
    begin_.hour = end_.hour = 0;  // some days begin at one
    // The stored end is the midnight after the last day: an event on 5 May alone ends on 6 May at
    // 00:00 and is shown as 5 May. GetEnd adds the day again.
    end_ = AddMinutes(end_, -kMinutesOfDay);
  }
  // A whole-day event stored with equal start and end has just been put one day before its begin;
  // this brings it back.
  if (CompareDate(end_, begin_) < 0) end_ = begin_;
  // Whole days have no length in hours, so the one from the settings waits here until ChangeTime
  // gives the event hours.
  length_ = all_day_ ? GetCalendarSettings().CalendarDuration : CountMinutes(end_) - CountMinutes(begin_);
  in_one_day_ = all_day_ || IsSameDay(begin_, end_);

  const std::string rule = shared::GetRuleHere(event);
  std::string until;
  repeat_text_.clear();
  if (rule.empty()) {
    repeat_ = kNoRepeat;
  } else if (IsUnusual(rule) || !GetRRuleText(rule, begin_, &repeat_text_, &until, &repeat_)) {
    repeat_ = kOwnRule;
    repeat_text_ = shared::DescribeRecurrenceRule(rule, true);
  }
  last_day_ = ReadLastDay(until);
  repeat_chosen_ = times_changed_ = false;
}

// While somebody edits.

int EventDraft::GetFirstEndSlot() const {
  return all_day_ ? kAllDaySlot : IsSameDay(begin_, end_) ? TimeToSlot(begin_.hour, begin_.minute) : 0;
}

// What lay in one day goes on doing so.
void EventDraft::FitEnd() {
  // 10:00 to 11:30 moved to 23:00 would end at 00:30 on the next day and is cut to 23:59. length_
  // stays at 90, so moving the begin back to 10:00 brings 11:30 back.
  end_ = AddMinutes(begin_, length_);
  if (!in_one_day_ || IsSameDay(begin_, end_)) return;
  end_ = begin_;
  end_.hour = 23;
  end_.minute = 59;
}

void EventDraft::ChangeDate(bool is_begin, const Time& date) {
  times_changed_ = true;
  // Counted before either date changes, as whole-day events keep their number of days when the
  // begin moves.
  const int64_t days = CountDays(begin_, end_);
  Time& changed = is_begin ? begin_ : end_;
  // Built anew from the date plus the old clock time, 14:30 being 870 minutes. Replacing just
  // year, month and day would leave the old weekday behind, which MakeRule reads.
  changed = AddMinutes({.year = date.year, .month = date.month, .day = date.day},
                       int64_t{changed.hour} * 60 + changed.minute);
  if (is_begin) {
    all_day_ ? void(end_ = AddMinutes(begin_, days * kMinutesOfDay)) : FitEnd();
  } else if (CompareDateTime(end_, begin_) < 0) {
    all_day_ ? void(end_ = begin_) : FitEnd();
  } else if (!all_day_) {
    length_ = CountMinutes(end_) - CountMinutes(begin_);
    in_one_day_ = IsSameDay(begin_, end_);
  }
}

bool EventDraft::ChangeTime(bool is_begin, bool all_day, int hour, int minute) {
  const Time& shown = is_begin ? begin_ : end_;
  if (all_day == all_day_ && (all_day || (shown.hour == hour && shown.minute == minute))) return false;
  times_changed_ = true;
  const bool was_all_day = std::exchange(all_day_, all_day);
  const auto set_clock = [](int hour, int minute, Time* time) {
    time->hour = hour;
    time->minute = minute;
    time->second = time->millisecond = 0;
  };
  // length_ is left alone here, so an event of one day that is switched to all day and back has
  // its old length again.
  if (all_day) {
    set_clock(0, 0, &begin_);
    set_clock(0, 0, &end_);
    return true;
  }
  if (is_begin || was_all_day) set_clock(hour, minute, &begin_);
  if (!is_begin || was_all_day) set_clock(hour, minute, &end_);
  // There was no hour before, so both ends have just received the same one. Within one day the end
  // then moves on by length_; over several days it stays, and the length is measured anew.
  if (was_all_day) {
    in_one_day_ = IsSameDay(begin_, end_);
    in_one_day_ ? FitEnd() : void(length_ = CountMinutes(end_) - CountMinutes(begin_));
  } else if (is_begin || CompareDateTime(end_, begin_) < 0) {
    FitEnd();
  } else {
    length_ = CountMinutes(end_) - CountMinutes(begin_);
    in_one_day_ = IsSameDay(begin_, end_);
  }
  return true;
}

std::vector<std::pair<RepeatKind, std::string>> EventDraft::GetRepeatChoices() const {
  return {
      {kNoRepeat, GetStringById("STRID_CAL_RRULE_NOT")},
      {kDaily, GetStringById("STRID_CAL_RRULE_EVERYDAY")},
      {kWorkdays, GetStringById("STRID_CAL_RRULE_WEEKDAY")},
      {kWeekly, FormatString(GetStringById("STRID_CAL_RRULE_EVERYWEEK"), GetWeekName(begin_.weekday))},
      {kMonthly, FormatString(GetStringById("STRID_CAL_RRULE_EVERYMONTH"), begin_.day)},
      {kYearly, FormatString(GetStringById("STRID_CAL_RRULE_EVERYYEAR"), begin_.month, begin_.day)},
  };
}

void EventDraft::ChooseRepeat(RepeatKind kind) {
  if (kind == repeat_) return;
  repeat_ = kind;
  repeat_chosen_ = true;
}

void EventDraft::ChooseLastDay(const std::optional<Time>& day) {
  last_day_ = day;
  // MakeRule has no text for kOwnRule. Were it marked as chosen, Write would replace the stored
  // rule with an empty one.
  repeat_chosen_ |= repeat_ != kOwnRule;
}

// Into the event.

std::string EventDraft::MakeRule() const {
  constexpr const char* kDays[] = {"SU", "MO", "TU", "WE", "TH", "FR", "SA"};
  std::string rule;
  if (repeat_ == kDaily) rule = "FREQ=DAILY";
  if (repeat_ == kWorkdays) rule = "FREQ=WEEKLY;BYDAY=MO,TU,WE,TH,FR";
  // The table begins with Sunday, and % 7 makes a 7 Sunday as well as a 0.
  if (repeat_ == kWeekly) rule = std::string("FREQ=WEEKLY;BYDAY=") + kDays[begin_.weekday % 7];
  if (repeat_ == kMonthly) rule = FormatString("FREQ=MONTHLY;BYMONTHDAY=%d", begin_.day);
  if (repeat_ == kYearly) rule = FormatString("FREQ=YEARLY;BYMONTHDAY=%d;BYMONTH=%d", begin_.day, begin_.month);
  if (rule.empty() || !last_day_) return rule;
  // Of the same kind as the start, and the last day counts.
  return rule + ";UNTIL=" + (all_day_ ? ical::FormatDate(*last_day_) : ical::FormatUtc(GetMidnight(*last_day_, 1) - 1));
}

int64_t EventDraft::GetStart() const {
  // Untouched times return as they were loaded, since a way through the clock fields would lose
  // their seconds.
  return !times_changed_ ? shown_start_ : all_day_ ? GetMidnight(begin_) : ToSeconds(begin_);
}

int64_t EventDraft::GetEnd() const {
  return !times_changed_ ? shown_end_ : all_day_ ? GetMidnight(end_, 1) : ToSeconds(end_);
}

void EventDraft::Write(bool whole_series, ical::Event* event) const {
  const int64_t start = GetStart(), end = GetEnd();
  const bool is_series = whole_series && event_.IsRecurring(), changes_kind = all_day_ != event_.AllDay;
  // Hours from 1 May 00:00 to 2 May 00:00 are stored as the whole day of 1 May.
  event->AllDay = all_day_ || (CountDays(begin_, end_) > 0 && IsMidnight(begin_) && IsMidnight(end_));
  event->Duration.clear();
  event->RRule = event_.RRule;  // it may have been written before
  event->ExRule = event_.ExRule;
  event->RDate = event_.RDate;
  event->ExDate = event_.ExDate;
  event->TimeZone = event_.TimeZone;
  if (!is_series) {
    // One that stands for those behind it, too, was perhaps shown as one of them.
    const int64_t ahead = whole_series && event_.and_following ? shown_start_ - event_.DTStart : 0;
    event->DTStart = start - ahead;
    event->DTEnd = end - ahead;
  } else if (times_changed_) {
    event->DTStart = event_.DTStart;
    // The series keeps its own first start and takes the length of the edited occurrence; the move
    // itself comes below.
    event->DTEnd = event_.DTStart + end - start;
    if (changes_kind) {  // by its own days from now on
      const Time first = ToLocalExploded(event_.DTStart);
      event->DTStart =
          all_day_ ? GetMidnight(first) : LocalTime(first.year, first.month, first.day, begin_.hour, begin_.minute, 0);
      event->DTEnd = event->DTStart + end - start;
    } else {
      shared::MoveSeries(shown_start_, start, event);
    }
  } else {
    event->DTStart = event_.DTStart;
    event->DTEnd = event_.GetEndTime();
  }
  if (repeat_chosen_) {
    event->ClearRecurrence();
    event->RRule = MakeRule();
    const bool has_zone = !event->TimeZone.empty() && event->TimeZone != "UTC";
    // It names days here, which may be others there.
    const bool same_day = IsSameDay(ical::ToWallClock(GetStart(), event->TimeZone), begin_);
    // If 23:00 on Monday here is already Tuesday in the event's zone, BYDAY=MO would mean another
    // day there, so the event takes the local zone. One without a zone or in UTC takes it, too.
    if (!event->RRule.empty() && !event->AllDay && !(has_zone && same_day)) event->TimeZone = ical::GetLocalZone();
    if (is_series && event->RRule.empty()) {  // the shown day is the one that stays
      event->DTStart = start;
      event->DTEnd = end;
    } else if (!event->RRule.empty() && (is_series || !event_.IsRecurring())) {
      shared::MoveSeries(event->DTStart, event->DTStart, event);  // to the first day of the new rule
    }
  }
}

}  // namespace ui
