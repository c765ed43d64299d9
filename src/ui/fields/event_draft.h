#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "entity/ical.h"
#include "ui/fields/calendar_util.h"

namespace ui {

// What a new event has while nobody has chosen: as long before its begin as the settings say, or for a whole day at
// nine on the day before, or on the day itself. None: both have passed.
std::vector<ical::Alarm> GetUsualReminder(const CalendarUtil::Time& begin, bool all_day);
// A time that goes by the begin of an event, which has moved.
int64_t MoveAlong(int64_t time, const CalendarUtil::Time& old_begin, const CalendarUtil::Time& begin);

// The times and the repetition of an event while somebody edits it, in the calendar's dialog or as a meeting in a mail:
// begin and end agree, the length stays when the begin is moved, and what was not touched stays as it is stored. Days
// and hours are those of the clock here. UI thread.
class EventDraft {
 public:
  using Time = CalendarUtil::Time;
  using RepeatKind = CalendarUtil::RepeatKind;

  // Of a series the occurrence is shown; 0 and 0: the event itself.
  void Load(const ical::Event& event, int64_t occurrence_start = 0, int64_t occurrence_end = 0);

  // Of whole days begin and end are the first and the last.
  const Time& begin() const { return begin_; }
  const Time& end() const { return end_; }
  bool all_day() const { return all_day_; }
  int GetFirstEndSlot() const;  // the earliest that a TimeBox offers for the end
  void ChangeDate(bool is_begin, const Time& date);
  bool ChangeTime(bool is_begin, bool all_day, int hour, int minute);  // false: it is that already
  int64_t GetStart() const;                                            // of what is shown, in seconds

  RepeatKind repeat() const { return repeat_; }  // kOwnRule: one that is none of the choices
  const std::string& repeat_text() const { return repeat_text_; }
  std::vector<std::pair<RepeatKind, std::string>> GetRepeatChoices() const;  // their texts name the begin
  void ChooseRepeat(RepeatKind kind);
  bool is_repeat_chosen() const { return repeat_chosen_; }
  const std::optional<Time>& last_day() const { return last_day_; }  // none: it repeats for ever
  void ChooseLastDay(const std::optional<Time>& day);

  // Into the event that was loaded. whole_series: all occurrences move as the shown one has been.
  void Write(bool whole_series, ical::Event* event) const;

 private:
  void FitEnd();
  std::string MakeRule() const;
  int64_t GetEnd() const;

  ical::Event event_;
  int64_t shown_start_ = 0, shown_end_ = 0;
  Time begin_, end_;
  bool all_day_ = false, times_changed_ = false;
  int64_t length_ = 0;      // minutes by the clock, of hours
  bool in_one_day_ = true;  // and so it stays
  RepeatKind repeat_ = CalendarUtil::kNoRepeat;
  std::string repeat_text_;
  std::optional<Time> last_day_;
  bool repeat_chosen_ = false;
};

}  // namespace ui
