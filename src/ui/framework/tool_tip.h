#pragma once

#include <string>

#include "platform/window/window.h"

namespace ui {

class Window;

// The small window with the explanation of a control.
class ToolTip : public platform::WindowClient {
 public:
  explicit ToolTip(Window* window) : window_(window) {}
  ~ToolTip() override;
  void Show(const std::string& text, int most_width);  // beside the pointer; "" hides it
  void Hide();
  void OnPaint(platform::Canvas* canvas, const platform::Rect& dirty) override;
  void OnDestroy() override { handle_ = 0; }

 private:
  Window* const window_;
  platform::WindowId handle_ = 0;
  std::string text_;
};

}  // namespace ui
