#pragma once

#include <functional>
#include <string>

#include "ui/fields/drop_down_field.h"
#include "ui/framework/window.h"

namespace ui {

class RichEdit;
class TimeChooser;

// A time of the day, or "all day": picked from half hours or typed. At rest the box takes the pointer, and a click
// opens the list; the edit has the focus then, and whoever types closes the list. The down key opens it again.
class TimeBox : public FormField, private IUIMessageFilter {
 public:
  // After a pick, after Return, and when something was typed and the edit loses the focus; also when it is no time.
  using TimeChangedCallback = std::function<void(const std::string& name, bool all_day, int hour, int minute)>;

  ~TimeBox() override;

  void SetTime(bool all_day, int hour, int minute);  // tells nobody
  void GetTime(bool* all_day, int* hour, int* minute) const;
  bool IsAllDay() const { return all_day_; }
  void SetTimeChangedCallback(TimeChangedCallback callback) { time_changed_ = std::move(callback); }

  // The list. Slots as in TimeChooser.
  void SetOpenBelow(bool below) { open_below_ = below; }
  void SetAllDayOption(bool offered) { all_day_option_ = offered; }
  void SetAllDayScrollSlot(int slot) { all_day_scroll_slot_ = slot; }  // where it opens while "all day" is shown
  void SetFirstSlot(int slot) { first_slot_ = slot; }

  bool Activate() override;

  // Whether the keys lead through a list now. A window whose own keys go first asks for that.
  static bool HasOpenList(const Window& window);

 protected:
  void DoInit() override;
  bool IsTabStop() const override { return false; }  // its edit is one

 private:
  bool OnPointer(const platform::PointerEvent& event) override;
  bool OnWheel(const platform::WheelEvent& event) override;
  bool OnKey(const platform::KeyEvent& event) override;
  bool OnText(const platform::TextEvent& event) override;
  void CloseList();
  void DidPick(int slot);
  void DidCloseChooser();
  void OnEditKillFocus();
  void TakeTypedTime();
  void TellTime() const;

  RichEdit* edit_ = nullptr;
  bool all_day_ = false;
  int hour_ = 0, minute_ = 0;
  bool open_below_ = true, all_day_option_ = false;
  int first_slot_ = 0, all_day_scroll_slot_ = -1;
  TimeChangedCallback time_changed_;
  WeakReference<TimeChooser> list_;  // null also while it closes
  bool open_ = false;                // until it is gone
  bool led_ = false;                 // the keys have led to a row
};

}  // namespace ui
