#pragma once

#include <cstdint>
#include <string>

#include "platform/base/timer.h"
#include "ui/base/window_ex.h"

namespace ui {

class Box;

// A small popup whose arrow points at something. Closes when it loses the focus. Create it with the window of that
// thing as its owner, fill it, then ShowAt.
class ArrowWindow : public WindowEx {
 public:
  enum Direction { kLeft = 0, kTop = 1, kRight = 2, kBottom = 3 };  // the edge that has the arrow
  enum Position { kNearTop = 0, kNearBottom = 1, kNearLeft = 2, kNearRight = 3, kCenter = 4 };  // along that edge

  ArrowWindow(Direction direction, Position position);
  WindowId Create(const WindowOptions& options) override;  // always a tool window
  void ShowAt(const Rect& target, bool show = true, platform::Show how = platform::Show::kNormal);  // on the screen
  void CloseWindowAfter(int64_t ms);  // but not under the pointer
  void HoldFocus();                   // for what a click on a page opens: a double click would close it
  void UpdateArrow();
  void PlaceAt(const Rect& target);

  std::string GetWindowClassName() const override { return "ArrowWindow"; }
  std::string GetSkinFolder() const override { return "arrow_window"; }
  std::string GetSkinFile() const override { return "arrow_window.xml"; }
  void InitWindow() override;
  void OnFocus(bool focused) override;
  void Destroy() override;

 protected:
  virtual void InitContent() = 0;  // fills content_box_
  virtual void InitData() {}
  bool TakesFocusBack();  // false: the window below has it for another reason, or another one has it

  Box* content_box_ = nullptr;

 private:
  bool IsArrowAtSide() const { return direction_ == kLeft || direction_ == kRight; }
  int GetMissingFrame() const;
  Size GetSizeWithFrame() const;

  const Direction direction_;
  const Position position_;
  Control* arrow_ = nullptr;
  platform::Timer close_timer_, hold_timer_;
};

}  // namespace ui
