/*
 * Keeps the tool, colour, pen width and font size in step with the controls that show them. The
 * constructor attaches the handlers and ends in SetTool, which gives every setting its first value
 * and later resets them at each change of tool. Clicks on a colour or a font size store the new
 * value before text_changed_ runs, so the callback can read it from the getters. The window's
 * controls must exist before construction.
 */
#include "ui/screenshot/tool_settings.h"

#include "ui/framework/string_util.h"
#include "ui/framework/window.h"

namespace ui {
namespace {

constexpr int kDefaultFontSize = 13;

// One row ties a tool to its toolbar button and its menu row, so FindTool accepts either name.
// kNone has no row, which is why SetTool(kNone) leaves every button unselected.
constexpr struct {
  DrawInfo::Type tool;
  const char *button, *menu_row;
} kTools[] = {{DrawInfo::kRectangle, "btn_rectangle", "rectangle"},
              {DrawInfo::kEllipse, "btn_ellipse", "ellipse"},
              {DrawInfo::kArrow, "btn_arrow", "arrow"},
              {DrawInfo::kFreePen, "btn_freepen", "freepen"},
              {DrawInfo::kEditedText, "btn_text", "addtext"}};

// SetTool takes the row at index 1 as the default, so the order matters.
constexpr std::pair<const char*, int> kPens[] = {{"point_small", 1}, {"point_medium", 3}, {"point_large", 6}};

}  // namespace

ToolSettings::ToolSettings(Window* window, std::function<void()> text_changed)
    : window_(window),
      text_changed_(std::move(text_changed)),
      font_list_(window->FindControl<ListBox>("item_list")),
      default_color_(window->FindControl("color_current")->GetStateColor(kStateNormal)) {
  for (const auto& [name, width] : kPens) {
    window->FindControl(name)->AttachSelect([this, width](const EventArgs&) {
      pen_width_ = width;
      return true;
    });
  }
  window->FindControl<Box>("colorlist")->AttachBubbledEvent(kEventClick, [this](const EventArgs& args) {
    SetColor(args.sender->GetStateColor(kStateNormal));
    text_changed_();
    return true;
  });
  window->FindControl("fontsize")->AttachClick([this](const EventArgs& args) {
    ToggleFontList(args.sender);
    return true;
  });
  font_list_->AttachBubbledEvent(kEventClick, [this](const EventArgs& args) {
    // A name that gives no positive number leaves the size as it is, but the callback still runs.
    if (const int size = ReadInt(args.sender->GetName()); size > 0) SetFontSize(size);
    text_changed_();
    return true;
  });
  // Comes last because it replaces the zero pen width and font size and puts the controls in their
  // first state.
  SetTool(DrawInfo::kNone);
}

DrawInfo::Type ToolSettings::FindTool(const std::string& control_name) {
  for (const auto& row : kTools) {
    if (control_name == row.button || control_name == row.menu_row) return row.tool;
  }
  return DrawInfo::kNone;
}

void ToolSettings::SetTool(DrawInfo::Type tool) {
  tool_ = tool;
  for (const auto& row : kTools) window_->FindControl<CheckBox>(row.button)->Selected(row.tool == tool);
  window_->FindControl("boldcolor")->SetVisible(tool != DrawInfo::kNone);
  // The pen and text settings exclude each other: the text tool swaps one for the other.
  window_->FindControl("boldsetting")->SetVisible(tool != DrawInfo::kEditedText);
  window_->FindControl("textsetting")->SetVisible(tool == DrawInfo::kEditedText);
  window_->FindControl<Option>(kPens[1].first)->Selected(true);
  // Stored directly as well, so that the width is right even if the option was selected already.
  pen_width_ = kPens[1].second;
  SetColor(default_color_);
  SetFontSize(kDefaultFontSize);
}

void ToolSettings::SetColor(const std::string& name) {
  color_name_ = name;
  window_->FindControl("color_current")->SetStateColor(kStateNormal, name);
}

void ToolSettings::SetFontSize(int size) {
  font_size_ = size;
  // Size 13 becomes "13px", which is both the label's text and the name compared with the rows.
  // Each row needs a control with its name and "_ctrl", since the result is used unchecked.
  const std::string name = std::to_string(size) + "px";
  window_->FindControl<Label>("size")->SetText(name);
  for (int i = 0; i < font_list_->GetCount(); ++i) {
    const std::string& row = font_list_->GetItemAt(i)->GetName();
    window_->FindControl(row + "_ctrl")->SetVisible(row == name);
  }
  CloseFontList();
}

void ToolSettings::CloseFontList() {
  font_list_->SetVisible(false);
}

void ToolSettings::ToggleFontList(const Control* button) {
  if (font_list_->IsVisible()) return CloseFontList();
  const Rect anchor = button->GetPos();
  // The button's position is in the window, the monitor's on the screen, hence the offset by the
  // window's corner.
  const Rect screen =
      platform::GetMonitorAt(platform::Offset(anchor, window_->GetPos().left, window_->GetPos().top)).rect;
  const int height = font_list_->GetFixedHeight();
  // With the window at 0, a button from 680 to 700 and a list 200 high, 900 runs past a screen
  // ending at 800, so the list opens at 680 - 200 = 480.
  const bool fits_below = window_->GetPos().top + anchor.bottom + height <= screen.bottom;
  font_list_->SetMarginInPixels({anchor.left, fits_below ? anchor.bottom : anchor.top - height, 0, 0});
  font_list_->SetVisible(true);
}

}  // namespace ui
