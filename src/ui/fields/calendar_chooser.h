#pragma once

#include <chrono>
#include <functional>
#include <optional>
#include <string>

#include "ui/fields/drop_down_window.h"

namespace ui {

using Day = std::chrono::year_month_day;

// One day of the month calendar.
class CalendarGrid final : public Button {
 public:
  explicit CalendarGrid(Day day);
  Day GetDay() const { return day_; }

 private:
  bool IsTabStop() const override { return false; }  // the arrow keys lead here

  const Day day_;
};

// The month calendar of a DateBox: six weeks that begin on Monday. The arrow keys go through the days, the page keys
// through the months.
class CalendarChooser final : public DropDownWindow {
 public:
  CalendarChooser(Day chosen, std::function<void(Day day)> pick);
  void SetMinDate(Day day) { earliest_ = day; }
  void SetMaxDate(Day day) { latest_ = day; }
  bool ShowAt(WindowId parent, const Rect& field, bool below);  // at the chosen day, or the nearest that is allowed
  void ShowMonth(std::chrono::year_month month);                // not beyond the limits

  std::string GetWindowClassName() const override { return "CalendarChooser"; }
  std::string GetSkinFolder() const override { return "calendar"; }
  std::string GetSkinFile() const override { return "calendar_chooser.xml"; }
  void InitWindow() override;
  bool OnKey(const platform::KeyEvent& event) override;

 private:
  CalendarGrid* MakeCell(Day day, Day today) const;
  bool OnClicked(const EventArgs& args);
  void Pick(Day day);
  void MoveCursor(Day day);
  Day Limit(Day day) const;

  Label* month_label_ = nullptr;
  Box* grids_ = nullptr;
  const Day chosen_;
  Day cursor_;  // where the keys are: always in the month that is shown
  std::chrono::year_month month_{std::chrono::year(0), std::chrono::January};
  Day earliest_ = std::chrono::year(1) / 1 / 1, latest_ = std::chrono::year(9999) / 12 / 31;
  std::function<void(Day day)> pick_;  // runs once
};

}  // namespace ui
