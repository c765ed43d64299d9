/*
 * Shows one month as a grid of day buttons and reports the day that is picked, once, to the
 * callback. The limits have to be set before ShowAt, which places the window and then moves the
 * cursor to the chosen day. ShowMonth rebuilds all cells and takes the cursor along; MoveCursor
 * calls it when the cursor leaves the month. Clicks and keys both work through these two, and a
 * pick closes the window before the callback runs.
 */
#include "ui/fields/calendar_chooser.h"

#include <algorithm>

#include "platform/base/time.h"
#include "shared/thread_manager.h"
#include "ui/framework/global_resources.h"
#include "ui/framework/string_util.h"

namespace ui {
namespace {

using std::chrono::days;
using std::chrono::months;
using std::chrono::sys_days;
using std::chrono::year_month;

// Six weeks hold every month: one of 31 days that begins on a Sunday has 6 days of the month
// before it, and 37 cells do not fit into five rows.
constexpr int kWeeks = 6, kWeekDays = 7;
constexpr int kCellSize = 20, kCellGap = 5, kCellFont = 12;

year_month MonthOf(Day day) {
  return day.year() / day.month();
}

// The same day of another month, or its last one.
Day InMonth(year_month month, Day day) {
  // From the 31st to a month of 30 days, the 31st is compared with the 30th and the smaller one
  // wins. The comparison goes by year, month and day, so a day that does not exist does no harm.
  return std::min(month / day.day(), Day(month / std::chrono::last));
}

Day GetToday() {
  const platform::CalendarTime now = platform::ToLocal(platform::NowMs());
  return std::chrono::year(now.year) / now.month / now.day;
}

}  // namespace

CalendarGrid::CalendarGrid(Day day) : day_(day) {
  SetName("CalendarGrid");
  SetFixedWidth(kCellSize);
  SetFixedHeight(kCellSize);
  SetFont(kCellFont);
  SetText(std::to_string(unsigned{day.day()}));
}

CalendarChooser::CalendarChooser(Day chosen, std::function<void(Day)> pick)
    : chosen_(chosen), cursor_(chosen), pick_(std::move(pick)) {}

void CalendarChooser::InitWindow() {
  // One handler at the root serves all cells, which are replaced with each month, and the two
  // arrows.
  static_cast<Box*>(GetRoot())->AttachBubbledEvent(kEventClick, std::bind_front(&CalendarChooser::OnClicked, this));
  month_label_ = FindControl<Label>("month");
  grids_ = FindControl<Box>("grids");
  for (int weekday = 1; weekday <= kWeekDays; ++weekday) {
    auto* const name = new Label;
    FindControl<Box>("week")->Add(name);
    name->SetClass("week_day");
    name->SetFixedWidth(kCellSize);
    // The loop runs from Monday to Sunday, but Sunday has number 0 in the texts: 7 % 7.
    name->SetTextId("STRID_WEEK" + std::to_string(weekday % kWeekDays));
  }
}

bool CalendarChooser::ShowAt(WindowId parent, const Rect& field, bool below) {
  if (!CreateFor(parent, field)) return false;
  // The window is shown before the cursor moves, because MoveCursor gives the focus only to a
  // visible one.
  ShowBeside(field, GetSkinSize(), below, GetGap());
  // month_ starts in the year 0, before the default limits, so this first move also builds the
  // grid.
  MoveCursor(chosen_);
  return true;
}

Day CalendarChooser::Limit(Day day) const {
  // If the limits cross, the earliest day wins.
  return std::max(std::min(day, latest_), earliest_);
}

// The month.

void CalendarChooser::ShowMonth(year_month month) {
  // Compares whole months, so a month with only some allowed days can still be shown. The arrows
  // simply stop having an effect at the ends.
  if (month < MonthOf(earliest_) || month > MonthOf(latest_)) return;
  month_ = month;
  // The cursor keeps its day number where it can: the 31st becomes the 30th in a shorter month,
  // and a limit may move it further.
  cursor_ = Limit(InMonth(month, cursor_));
  const WindowPaintLock lock(this);
  month_label_->SetText(
      FormatString(GetStringById("STRID_CAL_DATE_FORMAT2"), int{month.year()}, unsigned{month.month()}));
  grids_->RemoveAll();
  const Day today = GetToday();
  sys_days day = month / 1;
  // Goes back to the Monday on or before the 1st. The difference of weekdays is between 0 and 6:
  // none for a month that begins on Monday, 6 days for one that begins on Sunday.
  day -= std::chrono::weekday(day) - std::chrono::Monday;
  for (int week = 0; week < kWeeks; ++week) {
    auto* const row = new HBox;
    row->SetFixedHeight(kCellSize);
    row->GetLayout()->SetChildMargin(kCellGap);
    grids_->Add(row);
    for (int i = 0; i < kWeekDays; ++i, day += days(1)) row->Add(MakeCell(day, today));
  }
}

CalendarGrid* CalendarChooser::MakeCell(Day day, Day today) const {
  auto* const cell = new CalendarGrid(day);
  // A day that Limit leaves unchanged lies within the limits.
  const bool in_month = MonthOf(day) == month_, allowed = Limit(day) == day;
  // Today has one fixed look in its own month, which goes before that of the chosen day.
  if (in_month && day == today) {
    cell->SetBkImage("calendar_today.svg");
    cell->SetStateTextColor(kStateNormal, "white");
    return cell;
  }
  if (!in_month || !allowed) cell->SetStateTextColor(kStateNormal, "calendar_chooser0");
  // Leaves before the images for hover and press are set, so the cell does not answer the mouse.
  if (!allowed) return cell;
  cell->SetStateImage(kStateHot, "calendar_selected.svg");
  cell->SetStateImage(kStatePushed, "calendar_selected.svg");
  if (!in_month) {
    cell->SetStateTextColor(kStateHot, "calendar_chooser1");
  } else if (day == chosen_) {
    cell->SetStateImage(kStateNormal, "calendar_selected.svg");
    cell->SetStateTextColor(kStateNormal, "sk_theme_text");
  }
  return cell;
}

// Input.

bool CalendarChooser::OnClicked(const EventArgs& args) {
  const auto* const cell = dynamic_cast<CalendarGrid*>(args.sender);
  // A day of a neighbouring month is not picked but turns to its month. The cursor keeps its own
  // day number there: from the 15th, a click on the 1st of the next month leads to its 15th.
  if (cell && MonthOf(cell->GetDay()) == month_) {
    Pick(cell->GetDay());
  } else if (cell) {
    ShowMonth(MonthOf(cell->GetDay()));
  } else if (args.sender->GetName() == "prior") {
    ShowMonth(month_ - months(1));
  } else if (args.sender->GetName() == "next") {
    ShowMonth(month_ + months(1));
  }
  return false;
}

void CalendarChooser::Pick(Day day) {
  // pick_ is empty after the first pick, so a second click does nothing.
  if (day < earliest_ || day > latest_ || !pick_) return;
  Close(1);
  // The task owns the callback and the day, so it needs nothing of the window when it runs.
  shared::PostTaskToMain([pick = std::exchange(pick_, {}), day] { pick(day); });
}

void CalendarChooser::MoveCursor(Day day) {
  cursor_ = Limit(day);
  // Has to come before the search below, since ShowMonth replaces the cells. The cursor already
  // lies in the new month and within the limits, so ShowMonth leaves it where it is.
  if (MonthOf(cursor_) != month_) ShowMonth(MonthOf(cursor_));
  const auto is_cursor = [this](Control* control) {
    const auto* const cell = dynamic_cast<CalendarGrid*>(control);
    return cell && cell->GetDay() == cursor_;
  };
  // A hidden window is not to take the focus.
  if (platform::IsVisible(GetHandle())) SetFocus(grids_->FindControl(is_cursor, {}, kFindAll));
}

bool CalendarChooser::OnKey(const platform::KeyEvent& event) {
  // Days and weeks are counted in sys_days, so Left on the 1st reaches the last day of the month
  // before. The page keys go through InMonth, as not every month has the day of the cursor.
  const auto get_target = [this](int key) -> std::optional<Day> {
    if (key == platform::kKeyLeft) return sys_days(cursor_) - days(1);
    if (key == platform::kKeyRight) return sys_days(cursor_) + days(1);
    if (key == platform::kKeyUp) return sys_days(cursor_) - days(kWeekDays);
    if (key == platform::kKeyDown) return sys_days(cursor_) + days(kWeekDays);
    if (key == platform::kKeyPageUp) return InMonth(month_ - months(1), cursor_);
    if (key == platform::kKeyPageDown) return InMonth(month_ + months(1), cursor_);
    if (key == platform::kKeyHome) return month_ / 1;
    if (key == platform::kKeyEnd) return Day(month_ / std::chrono::last);
    return std::nullopt;
  };
  const std::optional<Day> target = event.down ? get_target(event.key) : std::nullopt;
  if (target) MoveCursor(*target);
  // The base class sees each key, also those that moved the cursor. A key with a target counts as
  // handled whatever the base class answers.
  return DropDownWindow::OnKey(event) || target;  // which shows the focus ring from now on
}

}  // namespace ui
