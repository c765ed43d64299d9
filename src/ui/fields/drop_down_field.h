#pragma once

#include <cstdint>
#include <string>

#include "platform/base/timer.h"
#include "ui/framework/label.h"

namespace ui {

class DropDownWindow;

// The code of the kEventNotify with which a field tells that its drop-down opens (lparam 1) or has closed (0).
constexpr intptr_t kNotifyDropDown = 110;

// Base of the fields of forms that have a drop-down. One that is disabled takes no pointer.
class FormField : public ButtonBox {
 public:
  FormField();
  void SetEnabled(bool enabled) override;
  FocusRing GetFocusRing() const override { return FocusRing::kField; }

 protected:
  bool NeedsKeys() const override { return true; }
  void PaintStatusImage(platform::Canvas* canvas) override;
  void BuildFrom(const std::string& skin);
  Rect GetScreenPos(Point offset = {}) const;
  bool NotifyDropDown(bool open);  // false: a callback destroyed the field
};

// A field that shows a text and an arrow, and opens with a press, the blank, Return or the down key.
class DropDownField : public FormField {
 public:
  bool Activate() override;
  void HandleMessage(const EventArgs& args) override;

 protected:
  void DoInit() override;                      // finds the arrow, once the skin is built
  virtual DropDownWindow* ShowDropDown() = 0;  // null: there is none

 private:
  void DoOpen();
  void DidClose();

  Control* arrow_ = nullptr;
  bool open_ = false;          // from the press until the closing is handled
  int64_t closing_press_ = 0;  // until when a press is the one that took the focus from the drop-down, in steady time
  bool pressed_while_open_ = false;
  platform::Timer open_task_;
};

}  // namespace ui
