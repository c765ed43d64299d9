/*
 * Holds a date with its time of day, shows it as text and lets the user pick another day in a
 * calendar window. SetDate is the one way to a new date, for callers and for picks alike: it
 * brings the value in order and redraws the label. Only a pick goes on to the callback.
 */
#include "ui/fields/date_box.h"

#include "ui/fields/calendar_chooser.h"
#include "ui/fields/calendar_util.h"

namespace ui {
namespace {

Day ToDay(const DateBox::Date& date) {
  // The first operand has to be a chrono year, or the slashes would divide plain numbers.
  return std::chrono::year(date.year) / date.month / date.day;
}

}  // namespace

DateBox::DateBox() : date_(platform::ToLocal(platform::NowMs())) {}

void DateBox::DoInit() {
  BuildFrom("extend_control/date_box.xml");
  DropDownField::DoInit();
  date_text_ = dynamic_cast<Label*>(FindSubControl("date_text"));
  ShowDate();
}

// A day beyond the end of its month counts on into the next one.
void DateBox::SetDate(const Date& date) {
  const bool is_set = date.year > 0 && date.month > 0 && date.day > 0;
  // The way through a time stamp turns 31 April into 1 May and works out the weekday that ShowDate
  // needs. Both directions use UTC, so no change of the clocks can shift the hour.
  date_ = is_set ? platform::ToUtc(platform::FromUtc(date)) : platform::ToLocal(platform::NowMs());
  ShowDate();
}

void DateBox::SetDateFormatter(DateFormatter formatter) {
  formatter_ = std::move(formatter);
  ShowDate();
}

void DateBox::ShowDate() {
  if (!date_text_) return;
  if (formatter_) return date_text_->SetText(formatter_(date_));
  date_text_->SetText(CalendarUtil::FormatDate(date_.year, date_.month, date_.day) + " " +
                      CalendarUtil::GetWeekdayName(date_.weekday));
}

DropDownWindow* DateBox::ShowDropDown() {
  const auto pick = [this](Day day) { DidPick(int{day.year()}, unsigned{day.month()}, unsigned{day.day()}); };
  auto* const chooser = new CalendarChooser(ToDay(date_), ToWeakCallback(pick));
  if (earliest_.year > 0) chooser->SetMinDate(ToDay(earliest_));
  if (latest_.year > 0) chooser->SetMaxDate(ToDay(latest_));
  return chooser->ShowAt(window_->GetHandle(), GetScreenPos(), open_below_) ? chooser : nullptr;
}

// With copies: the callback may destroy the box.
void DateBox::DidPick(int year, int month, int day) {
  Date date = date_;
  date.year = year;
  date.month = month;
  date.day = day;
  // The copy still has the weekday of the old day; SetDate replaces it before the callback gets
  // the date.
  SetDate(date);
  if (const DateChangedCallback callback = date_changed_) callback(std::string(GetName()), Date(date_));
}

}  // namespace ui
