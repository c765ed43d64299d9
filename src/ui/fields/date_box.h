#pragma once

#include <cstdint>
#include <functional>
#include <string>

#include "platform/base/time.h"
#include "ui/fields/drop_down_field.h"

namespace ui {

// A date, picked from a month calendar. The time of the day that it is given stays as it is.
class DateBox : public DropDownField {
 public:
  using Date = platform::CalendarTime;
  using DateFormatter = std::function<std::string(const Date& date)>;
  using DateChangedCallback = std::function<void(const std::string& name, const Date& date)>;  // after every pick

  DateBox();  // at today

  // These two tell nobody. A year, month or day below 1 means today; the weekday is not read.
  void SetDate(const Date& date);
  void GetDate(Date* date) const { *date = date_; }

  // What the user may pick. Year 0: no limit.
  void SetMinDate(const Date& date) { earliest_ = date; }
  void SetMaxDate(const Date& date) { latest_ = date; }

  void SetDateFormatter(DateFormatter formatter);
  void SetDateChangedCallback(DateChangedCallback callback) { date_changed_ = std::move(callback); }
  void SetOpenBelow(bool below) { open_below_ = below; }

 protected:
  void DoInit() override;
  DropDownWindow* ShowDropDown() override;

 private:
  void ShowDate();
  void DidPick(int year, int month, int day);

  Label* date_text_ = nullptr;
  bool open_below_ = true;
  DateFormatter formatter_;
  Date date_, earliest_{.year = 0}, latest_{.year = 0};
  DateChangedCallback date_changed_;
};

}  // namespace ui
