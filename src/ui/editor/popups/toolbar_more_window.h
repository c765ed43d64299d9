#pragma once

#include <string>
#include <vector>

#include "ui/base/window_ex.h"

namespace ui {

// The tools that find no room in the tool bar. It goes when it loses the focus, but waits for the menu of a tool.
class ToolbarMoreWindow final : public WindowEx {
 public:
  ToolbarMoreWindow(std::string toolbar_state, bool align_right);

  void SetClickCallback(EventCallback clicked) { clicked_ = std::move(clicked); }  // of any of its controls
  // False: use it no more. At this point of the screen lies its left edge, or its right one.
  bool ShowAt(WindowId owner, const std::vector<int>& buttons, Point screen);  // ToolbarButton

  std::string GetWindowClassName() const override { return "ToolbarMoreWindow"; }
  std::string GetSkinFolder() const override { return "mail_write_window"; }
  std::string GetSkinFile() const override { return "toolbar_more_window.xml"; }
  void InitWindow() override;
  bool OnKey(const platform::KeyEvent& event) override;
  void OnFocus(bool focused) override;

 private:
  const std::string toolbar_state_;
  const bool align_right_;
  std::vector<int> buttons_;
  EventCallback clicked_;
};

}  // namespace ui
