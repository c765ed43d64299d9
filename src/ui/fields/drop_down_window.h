#pragma once

#include "ui/base/window_ex.h"
#include "ui/framework/list_box.h"

namespace ui {

// Where a drop-down of this size lies: on the wished side of its field, or on the other one when only there is room,
// and inside `area`.
Rect PlaceDropDown(const Rect& field, Size size, bool below, const Rect& area, int gap);

// What drops down from a field. It lives for one choice: it closes with Escape, when it loses the focus, and when it
// is hidden, so the unlocking of the client never brings one back.
class DropDownWindow : public WindowEx {
 public:
  DropDownWindow();

  bool OnKey(const platform::KeyEvent& event) override;
  void OnFocus(bool focused) override;
  void OnShow(bool shown) override;

 protected:
  bool CreateFor(WindowId parent, const Rect& field, bool takes_focus = true);  // `field`: on the screen
  void ShowBeside(const Rect& field, Size size, bool below, int gap);
  int GetGap() const { return ScaleInt(2); }  // between a field and what drops from it
};

// A drop-down whose rows are buttons. One row is hot: that under the pointer, or that to which the keys have led.
class DropDownList : public DropDownWindow {
 public:
  bool OnKey(const platform::KeyEvent& event) override;

 protected:
  void AddRow(ButtonBox* row, std::function<void()> choose);  // after the choice the list closes
  void SetHotRow(Control* row);
  void OnInitLayout() override;  // shows the hot row

  ListBox* list_ = nullptr;

 private:
  void MoveHotRow(int from, int step);

  WeakReference<Control> hot_row_;
  bool chosen_ = false;  // a second click before the window has gone chooses nothing
};

}  // namespace ui
