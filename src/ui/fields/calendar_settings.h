#pragma once

#include "platform/base/task.h"

namespace ui {

// How the calendar is shown, and what a new event begins with.
struct CalendarSettings {
  bool Is24HoursFormat = true;
  bool FirstDayIsMonday = true;
  int EventStartTime = 10;  // minutes from the reminder to the event
  int CalendarDuration = 60;
  bool ShowTodayCalendar = true;
  bool EnableChineseFestival = true;

  bool operator==(const CalendarSettings&) const = default;
};

// UI thread.
CalendarSettings& GetCalendarSettings();
void LoadCalendarSettings();            // at the start. What is not stored, or has another type, keeps its value
platform::Task SaveCalendarSettings();  // the task is for QX_DB, and writes the values of now

}  // namespace ui
