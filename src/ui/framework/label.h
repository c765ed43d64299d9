/*
 * Declares a chain of class templates, each usable over Control or Box: a label shows text, a
 * button turns keys and activation into a click, a check box adds a selection, and an option
 * shares that selection with its group. The selection and painting methods are virtual, so a later
 * class can change a step while the earlier one still decides when it happens. The bodies are not
 * here, which is why the instantiations are declared extern at the end.
 */
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "platform/window/canvas.h"
#include "ui/framework/box.h"

namespace ui {

// A text on a control or on a box.
template <class T>
class LabelTemplate : public T {
 public:
  LabelTemplate();
  virtual std::string GetText() const;  // that of the text id when there is no other
  virtual void SetText(std::string_view text);
  virtual void SetTextId(std::string_view id);
  using MatchSegments = std::vector<std::pair<std::string, bool>>;  // true: found by a search, so highlighted
  // Replaces the text as well; a later SetText or SetTextId drops the highlights.
  void SetMatchSegments(const MatchSegments& segments);

  void SetFont(int index);  // of the global fonts
  int GetFont() const { return font_; }
  void SetTextStyle(uint32_t style);  // platform::TextFlags; kTextSingleLine follows SetSingleLine
  uint32_t GetTextStyle() const;
  void SetTextPadding(const Rect& padding);
  Rect GetTextPadding() const;
  void SetSingleLine(bool on);
  void SetLineLimit(bool on);  // no line that is cut at the bottom
  void SetStateTextColor(ControlState state, std::string_view name);
  // Returns the name of the colour, which is resolved only when drawing.
  const std::string& GetStateTextColor(ControlState state) const { return text_colors_.GetStateColor(state); }
  void SetMatchTextColor(std::string_view name);
  void SetMatchBackgroundColor(std::string_view name);

  void SetAttribute(std::string_view name, std::string_view value) override;
  Size EstimateText(Size available, bool* by_width) override;

 protected:
  void PaintText(platform::Canvas* canvas) override;
  // Draws the whole text in one colour, given by name; a selected check box calls it with its own.
  void DrawLabel(platform::Canvas* canvas, std::string_view color);

  // Open to derived classes because a button adds centring to it. It is not the complete style,
  // which GetTextStyle puts together.
  uint32_t text_style_ = platform::kTextEllipsis | platform::kTextNoClip | platform::kTextVCenter;

 private:
  // Changes text, id and segments together, so that none of them is left over from an earlier
  // call.
  void Show(std::string_view text, std::string_view id, MatchSegments segments);
  void PaintSegments(platform::Canvas* canvas);

  int font_ = 2;
  bool single_line_ = true;
  bool line_limit_ = false;
  // As set, before scaling; GetTextPadding gives the scaled one.
  Rect text_padding_;
  // At most one of the two is filled, because each setter empties the other.
  std::string text_, text_id_;
  StateColorMap text_colors_;
  std::string match_color_, match_background_;
  // When not empty, its parts joined together are equal to text_.
  MatchSegments segments_;
};

// Sends kEventClick when it is activated.
template <class T>
class ButtonTemplate : public LabelTemplate<T> {
 public:
  ButtonTemplate();
  // False when it cannot be activated. After true the button may be gone, as a handler can destroy
  // it.
  bool Activate() override;  // also by the blank and Return
  bool DragsWindow() const override { return false; }
  FocusRing GetFocusRing() const override { return FocusRing::kButton; }
  void HandleMessage(const EventArgs& args) override;

 protected:
  bool IsTabStop() const override { return true; }
  bool NeedsKeys() const override { return false; }
};

// Turns its selection over when it is activated.
template <class T>
class CheckBoxTemplate : public ButtonTemplate<T> {
 public:
  // Attributes and activation both come through here, so an override sees every change they make.
  virtual void Selected(bool selected, bool send_event = false);
  bool IsSelected() const { return selected_; }
  void SetSelectedTextColor(std::string_view name);
  void SetSelectedStateColor(ControlState state, std::string_view name);
  void SetSelectedStateImage(ControlState state, std::string_view image);
  void SetSelectedForeStateImage(ControlState state, std::string_view image);

  bool Activate() override;
  void SetAttribute(std::string_view name, std::string_view value) override;
  Image* GetEstimateImage() override;

 protected:
  void PaintStatusColor(platform::Canvas* canvas) override;
  void PaintStatusImage(platform::Canvas* canvas) override;
  void PaintText(platform::Canvas* canvas) override;

  // Open to derived classes because an option changes it in its own Selected.
  bool selected_ = false;

 private:
  // Empty: a selected box keeps its usual text colour.
  std::string selected_text_color_;
  StateColorMap selected_colors_;
};

// At most one of a group in a window is selected.
template <class T>
class OptionTemplate : public CheckBoxTemplate<T> {
 public:
  ~OptionTemplate() override;
  // The default must match that of the base class, since the type of the caller's pointer decides
  // which one applies.
  void Selected(bool selected, bool send_event = false) override;
  void SetGroup(std::string_view name);  // "": none
  const std::string& GetGroup() const { return group_; }

  bool Activate() override;
  void SetAttribute(std::string_view name, std::string_view value) override;
  using T::SetWindow;
  // Without the using declaration, this override would hide other overloads of the name in T.
  void SetWindow(Window* window, Box* parent, bool init) override;

 private:
  bool DeselectOthers(bool send_event);  // false: a callback destroyed this one

  // The window lists this option under that name, so it may change only through SetGroup, which
  // keeps both in step.
  std::string group_;
};

using Label = LabelTemplate<Control>;
using LabelBox = LabelTemplate<Box>;
using Button = ButtonTemplate<Control>;
using ButtonBox = ButtonTemplate<Box>;
using CheckBox = CheckBoxTemplate<Control>;
using CheckBoxBox = CheckBoxTemplate<Box>;
using Option = OptionTemplate<Control>;
using OptionBox = OptionTemplate<Box>;

// Keeps the files that include this from instantiating the classes themselves. The list must match
// the explicit instantiations beside the bodies.
extern template class LabelTemplate<Control>;
extern template class LabelTemplate<Box>;
extern template class ButtonTemplate<Control>;
extern template class ButtonTemplate<Box>;
extern template class CheckBoxTemplate<Control>;
extern template class CheckBoxTemplate<Box>;
extern template class OptionTemplate<Control>;
extern template class OptionTemplate<Box>;

}  // namespace ui
