#pragma once

#include <string>
#include <vector>

#include "entity/ical.h"
#include "ui/fields/event_draft.h"
#include "ui/framework/box.h"

namespace ui {

class CalendarField;
class ComboBox;
class DateBox;
class ListBox;
class ReminderElement;
class RichEdit;
class TimeBox;

// The whole form of an event. What was not touched stays as it is, also rules and reminders that it cannot show.
class CalendarDetail final : public VBox {
 public:
  // Of a series the occurrence that was clicked is shown; 0 and 0: the event itself.
  void SetEvent(const ical::Event& event, int64_t occurrence_start, int64_t occurrence_end);
  // keep_date: the whole series, which moves as the shown occurrence was moved. CalendarId is that in which the event
  // is stored; the chosen one is GetCalendar.
  ical::Event GetEvent(bool keep_date) const;
  int64_t GetCalendar() const;
  bool IsModified() const { return modified_; }

 private:
  void DoInit() override;
  void ShowTimes();
  void FillReminders();
  void FillRepeatChoices();
  void OnDateChanged(bool is_begin, const CalendarUtil::Time& date);
  void OnTimeChanged(bool is_begin, bool all_day, int hour, int minute);
  void DidChangeTimes();

  RichEdit *title_ = nullptr, *location_ = nullptr, *note_ = nullptr;
  CalendarField* calendar_ = nullptr;
  DateBox *begin_date_ = nullptr, *end_date_ = nullptr;
  TimeBox *begin_time_ = nullptr, *end_time_ = nullptr;
  ComboBox* repeat_box_ = nullptr;
  Box* reminder_box_ = nullptr;
  std::vector<ReminderElement*> reminders_;

  ical::Event event_;                                   // as it is stored
  std::string shown_title_, shown_place_, shown_note_;  // of it, as the fields have them
  EventDraft draft_;
  bool too_late_for_reminder_ = false;  // a new event, which gets the usual one with other times
  bool modified_ = false;
};

}  // namespace ui
