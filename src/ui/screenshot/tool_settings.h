#pragma once

#include <functional>
#include <string>

#include "ui/framework/list_box.h"
#include "ui/screenshot/drawing.h"

namespace ui {

// The tool of the screenshot window with its colour, pen and size of text, and the controls that show and change
// them. The window owns it.
class ToolSettings {
 public:
  ToolSettings(Window* window, std::function<void()> text_changed);  // the colour or size of text is another

  DrawInfo::Type tool() const { return tool_; }
  int pen_width() const { return pen_width_; }
  int font_size() const { return font_size_; }  // for 96 DPI
  const std::string& color_name() const { return color_name_; }

  static DrawInfo::Type FindTool(const std::string& control_name);  // of a button or a row of the menu; kNone
  void SetTool(DrawInfo::Type tool);                                // each begins with the usual settings
  void CloseFontList();

 private:
  void SetColor(const std::string& name);
  void SetFontSize(int size);
  void ToggleFontList(const Control* button);

  Window* const window_;
  const std::function<void()> text_changed_;
  ListBox* const font_list_;
  const std::string default_color_;
  DrawInfo::Type tool_ = DrawInfo::kNone;
  int pen_width_ = 0, font_size_ = 0;
  std::string color_name_;
};

}  // namespace ui
