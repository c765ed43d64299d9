#pragma once

#include <functional>
#include <string>

#include "ui/fields/drop_down_window.h"

namespace ui {

// A slot is a half hour of the day: 0 is 00:00, 47 is 23:30.
constexpr int kTimeSlots = 48, kAllDaySlot = 50;

// The list of a TimeBox, which keeps the focus, hands over the keys that lead through the list, and closes it.
class TimeChooser final : public DropDownList {
 public:
  struct Options {
    bool all_day_option = false;  // a row for it stands first
    int first_slot = 0;
    int selected_slot = -1;  // has the mark
    int scroll_slot = -1;    // stands at the top
  };
  TimeChooser(const Options& options, std::function<void(int slot)> pick);
  bool ShowAt(WindowId parent, const Rect& field, bool below);

  std::string GetWindowClassName() const override { return "TimeChooser"; }
  std::string GetSkinFolder() const override { return "calendar"; }
  std::string GetSkinFile() const override { return "time_chooser.xml"; }
  void InitWindow() override;

 private:
  void AddSlot(int slot);
  void OnInitLayout() override;

  const Options options_;
  const std::function<void(int slot)> pick_;
};

std::string GetTimeText(bool all_day, int hour, int minute);

}  // namespace ui
