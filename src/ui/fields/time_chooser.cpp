/*
 * Offers the half hours of a day as rows of a drop-down list, with a row for the whole day before
 * them on request, and passes the picked slot to pick_. ShowAt creates the window and measures it
 * by its rows, so InitWindow must have filled list_ by the time CreateFor returns.
 */
#include "ui/fields/time_chooser.h"

#include <algorithm>

#include "ui/fields/calendar_settings.h"
#include "ui/fields/calendar_util.h"
#include "ui/fields/combo_list.h"
#include "ui/framework/global_resources.h"

namespace ui {
namespace {

class TimeRow final : public ComboListElement {
 public:
  using ComboListElement::ComboListElement;

 private:
  std::string GetSkin() const override { return "calendar/time_item.xml"; }
};

}  // namespace

std::string GetTimeText(bool all_day, int hour, int minute) {
  return all_day ? GetStringById("STRID_CAL_ALL_DAY") : CalendarUtil::FormatHourMinute(hour, minute);
}

TimeChooser::TimeChooser(const Options& options, std::function<void(int)> pick)
    : options_(options), pick_(std::move(pick)) {
  SetWindowId("TimeChooser");
}

void TimeChooser::InitWindow() {
  list_ = FindControl<ListBox>("time_list");
  if (options_.all_day_option) AddSlot(kAllDaySlot);
  // With kAllDaySlot as the first slot no half hour is left, as it lies beyond the last one.
  for (int slot = std::max(options_.first_slot, 0); slot < kTimeSlots; ++slot) AddSlot(slot);
}

void TimeChooser::AddSlot(int slot) {
  const std::string name = std::to_string(slot), text = GetTimeText(slot == kAllDaySlot, slot / 2, slot % 2 * 30);
  auto* const row = new TimeRow(name, text, slot == options_.selected_slot);
  row->SetName(name);
  AddRow(row, [pick = pick_, slot] { pick(slot); });
  // The keys go on from what can be seen.
  if (slot == options_.scroll_slot || (row->IsCurrent() && (slot != kAllDaySlot || options_.scroll_slot <= 0))) {
    SetHotRow(row);
  }
}

bool TimeChooser::ShowAt(WindowId parent, const Rect& field, bool below) {
  constexpr int kMostRows = 7, kEdge = 2;
  if (!CreateFor(parent, field, false)) return false;
  if (const Control* const row = list_->GetItemAt(0)) {
    const int height = std::min(list_->GetCount(), kMostRows) * row->GetFixedHeight() + 2 * ScaleInt(kEdge);
    const int longer = GetCalendarSettings().Is24HoursFormat ? 0 : ScaleInt(16);  // "下午10:30"
    ShowBeside(field, {std::max(field.width(), GetSkinSize().width) + longer, height}, below, GetGap());
  } else {
    // The window exists already, so it is closed again, and true leaves the rest to its close
    // event.
    Close(1);
  }
  return true;
}

void TimeChooser::OnInitLayout() {
  // Rows are found by the name AddSlot gave them, the number of the slot. One that is not behind
  // the first row needs no scrolling.
  if (options_.scroll_slot > options_.first_slot) list_->ScrollItemToTop(std::to_string(options_.scroll_slot));
  DropDownList::OnInitLayout();
}

}  // namespace ui
