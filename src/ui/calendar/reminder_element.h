#pragma once

#include <functional>

#include "entity/ical.h"
#include "ui/fields/calendar_util.h"
#include "ui/framework/box.h"

namespace ui {

class ComboBox;
class DateBox;
class TimeBox;

// One reminder of an event: a choice of usual ones, or a day and a time of one's own. What it was given comes back
// unchanged until the user touches it; so an unusual reminder of another client survives an edit.
class ReminderElement final : public VBox {
 public:
  void SetReminder(const ical::Alarm* reminder, const CalendarUtil::Time& start, bool all_day);  // null: none
  bool GetReminder(ical::Alarm* reminder) const;                     // false: none is wanted
  void SetEventDate(const CalendarUtil::Time& start, bool all_day);  // the event has moved
  void SetChangeCallback(std::function<void()> callback) { changed_ = std::move(callback); }

 private:
  void DoInit() override;
  void OnSelect(CalendarUtil::ReminderPreset preset);
  void ShowOwnTime(int64_t seconds);
  int64_t GetOwnTime() const;
  void TellChange();
  int64_t ProposeTime() const;

  ComboBox* presets_ = nullptr;
  Box* own_box_ = nullptr;
  DateBox* date_ = nullptr;
  TimeBox* time_ = nullptr;
  CalendarUtil::ReminderPreset selection_ = CalendarUtil::kNoReminder;
  bool touched_ = false;  // what the fields show counts, not the stored reminder
  ical::Alarm reminder_;
  CalendarUtil::Time start_;  // of the event
  bool all_day_ = false;
  std::function<void()> changed_;
};

}  // namespace ui
