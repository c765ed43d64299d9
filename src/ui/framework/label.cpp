/*
 * Implements texts, buttons, check boxes and options as templates built on one another over
 * Control or Box. Setters store values and ask for a repaint, or for a new arrangement where the
 * size can change; colours, fonts and text ids are looked up only when measuring or drawing.
 * Attributes a class does not know go down to its base, and so does painting while a check box is
 * not selected. Activation sends the click before the selection changes. Event handlers may
 * destroy the sender, so code that goes on after an event checks a weak flag first.
 */
#include "ui/framework/label.h"

#include <algorithm>

#include "ui/framework/global_resources.h"
#include "ui/framework/render.h"
#include "ui/framework/string_util.h"
#include "ui/framework/window.h"

namespace ui {
namespace {

void Deselect(Control* option, bool send_event) {
  if (auto* plain = dynamic_cast<OptionTemplate<Control>*>(option)) plain->Selected(false, send_event);
  if (auto* box = dynamic_cast<OptionTemplate<Box>*>(option)) box->Selected(false, send_event);
}

platform::FontPtr GetFontOf(Window* window, int index) {
  // Without a window the font comes from the global description, so a text can be measured before
  // it belongs to one.
  return window ? window->GetFont(index) : GetFont(GetFontDescription(index));
}

}  // namespace

// Label.

template <class T>
LabelTemplate<T>::LabelTemplate() {
  text_colors_.SetStateColor(kStateNormal, GetDefaultTextColorName());
  text_colors_.SetStateColor(kStateDisabled, GetDefaultDisabledTextColorName());
  // Only a plain control takes its size from its text by default; a box keeps the size rules it
  // came with.
  if constexpr (std::is_same_v<T, Control>) {
    this->SetFixedWidth(this->kAuto);
    this->SetFixedHeight(this->kAuto);
  }
}

template <class T>
std::string LabelTemplate<T>::GetText() const {
  return text_.empty() ? GetStringById(text_id_) : text_;
}

// All changes of the text end here. The old text is read before the members change, and the
// resolved texts are compared, so replacing a text by an id that yields the same string costs
// nothing. With segments before or after, it always refreshes, because the highlights can differ
// while the text is the same.
template <class T>
void LabelTemplate<T>::Show(std::string_view text, std::string_view id, MatchSegments segments) {
  const std::string old = GetText();
  const bool repaint = !segments.empty() || !segments_.empty();
  text_ = text;
  text_id_ = id;
  segments_ = std::move(segments);
  if (repaint || GetText() != old) this->ArrangeOrInvalidate();
}

template <class T>
void LabelTemplate<T>::SetText(std::string_view text) {
  Show(text, {}, {});
}

template <class T>
void LabelTemplate<T>::SetTextId(std::string_view id) {
  Show({}, id, {});
}

// Line breaks become blanks because PaintSegments draws on one line. The joined segments are also
// stored as the text, so GetText and the measuring work as usual: "a\nb" and "c" give "a bc".
template <class T>
void LabelTemplate<T>::SetMatchSegments(const MatchSegments& segments) {
  MatchSegments lines = segments;
  std::string text;
  for (auto& [segment, matched] : lines) {
    std::ranges::replace(segment, '\n', ' ');
    text += segment;
  }
  Show(text, {}, std::move(lines));
}

template <class T>
void LabelTemplate<T>::SetFont(int index) {
  if (std::exchange(font_, index) != index) this->ArrangeOrInvalidate();
}

template <class T>
void LabelTemplate<T>::SetTextStyle(uint32_t style) {
  text_style_ = style;
  this->Invalidate();
}

// The two switches are merged in on each call and never written to text_style_, so turning one off
// leaves no flag behind from it.
template <class T>
uint32_t LabelTemplate<T>::GetTextStyle() const {
  uint32_t style = text_style_;
  if (single_line_) style |= platform::kTextSingleLine;
  if (line_limit_) style |= platform::kTextWholeLines;
  return style;
}

template <class T>
void LabelTemplate<T>::SetTextPadding(const Rect& padding) {
  text_padding_ = padding;
  this->ArrangeOrInvalidate();
}

// Measuring and drawing both take the padding from here and not from the member, so they agree on
// the scale.
template <class T>
Rect LabelTemplate<T>::GetTextPadding() const {
  return this->ScaleSides(text_padding_);
}

template <class T>
void LabelTemplate<T>::SetSingleLine(bool on) {
  if (std::exchange(single_line_, on) != on) this->ArrangeOrInvalidate();
}

template <class T>
void LabelTemplate<T>::SetLineLimit(bool on) {
  if (std::exchange(line_limit_, on) != on) this->Invalidate();
}

template <class T>
void LabelTemplate<T>::SetStateTextColor(ControlState state, std::string_view name) {
  // A hot colour also turns on the fading of the hot state; nothing here turns it off again.
  if (state == kStateHot) this->animations().SetFadeHot(true);
  text_colors_.SetStateColor(state, name);
  this->Invalidate();
}

template <class T>
void LabelTemplate<T>::SetMatchTextColor(std::string_view name) {
  match_color_ = name;
  this->Invalidate();
}

template <class T>
void LabelTemplate<T>::SetMatchBackgroundColor(std::string_view name) {
  match_background_ = name;
  this->Invalidate();
}

// Of "text" and "textid" the later one wins, as each clears the other. The complete names are
// compared before the pattern for state colours, and what is left goes to the base class.
template <class T>
void LabelTemplate<T>::SetAttribute(std::string_view name, std::string_view value) {
  if (name == "text") {
    SetText(value);
  } else if (name == "textid") {
    SetTextId(value);
  } else if (name == "font") {
    SetFont(ReadInt(value));
  } else if (name == "align") {
    SetTextStyle(ReadAlign(value, text_style_));
  } else if (name == "textpadding") {
    SetTextPadding(ReadRect(value));
  } else if (name == "singleline") {
    SetSingleLine(ReadBool(value));
  } else if (name == "linelimit") {
    SetLineLimit(ReadBool(value));
  } else if (name == "endellipsis") {
    // The flag is cleared first and set again only for true, so the other bits of the style stay
    // as they are.
    const uint32_t rest = text_style_ & ~platform::kTextEllipsis;
    SetTextStyle(ReadBool(value) ? rest | platform::kTextEllipsis : rest);
  } else if (name == "matchtextcolor") {
    SetMatchTextColor(value);
  } else if (name == "matchbktextcolor") {
    SetMatchBackgroundColor(value);
  } else if (const auto state = FindState(name, "", "textcolor")) {
    SetStateTextColor(*state, value);
  } else {
    T::SetAttribute(name, value);
  }
}

// An empty text needs no room, not even for its padding. The padding is taken off before measuring
// and added afterwards: with 100 offered and 5 on each side, the text is measured for 90.
template <class T>
Size LabelTemplate<T>::EstimateText(Size available, bool* by_width) {
  const std::string text = GetText();
  if (text.empty()) return {};
  const Rect padding = GetTextPadding();
  const Size sides{padding.left + padding.right, padding.top + padding.bottom};
  int width = 0;
  if (!single_line_) {
    // At least 1, so that a narrow offer does not turn into the 0 that single-line texts pass.
    width = std::max(this->GetOfferedWidth(available) - sides.width, 1);
    // Reports that the result depends on the offered width, as it does when the label stretches or
    // is sized by its text without a greatest width. The flag is only ever added, so what the
    // caller had set stays.
    const int fixed = this->GetFixedWidth(true);
    *by_width |= fixed == this->kStretch || (fixed == this->kAuto && this->GetMaxWidth() < 0);
  }
  const Size size = MeasureText(text, GetFontOf(this->GetWindow(), font_), GetTextStyle(), width);
  return {size.width + sides.width, size.height + sides.height};
}

template <class T>
void LabelTemplate<T>::DrawLabel(platform::Canvas* canvas, std::string_view color) {
  RenderText(canvas, Deflate(this->GetPos(), GetTextPadding()), GetText(), GetColorByName(color),
             GetFontOf(this->GetWindow(), font_), GetTextStyle());
}

template <class T>
void LabelTemplate<T>::PaintText(platform::Canvas* canvas) {
  if (segments_.empty()) {
    DrawLabel(canvas, text_colors_.GetShownColor(this->GetState()));
  } else {
    PaintSegments(canvas);
  }
}

// Draws the segments side by side from the left on one line, whatever alignment or line mode the
// label has. In an area from 0 to 100, widths of 60 and 50 give 0 to 60 and 60 to 100; the second
// is cut with an ellipsis, and later segments are not drawn.
template <class T>
void LabelTemplate<T>::PaintSegments(platform::Canvas* canvas) {
  const Rect area = Deflate(this->GetPos(), GetTextPadding());
  const platform::FontPtr font = GetFontOf(this->GetWindow(), font_);
  const uint32_t color = GetColorByName(text_colors_.GetShownColor(this->GetState()));
  const uint32_t style = platform::kTextSingleLine | platform::kTextVCenter;
  Rect rect = area;
  for (const auto& [text, matched] : segments_) {
    const int width = MeasureText(text, font, style).width;
    // A segment that ends exactly at the edge is the last one too, as nothing behind it would have
    // room.
    const bool last = rect.left + width >= area.right;
    rect.right = last ? area.right : rect.left + width;
    // The background goes first, because the text is drawn over it. An empty name means no
    // background, and an empty match colour means the usual one.
    if (matched && !match_background_.empty()) DrawColor(canvas, rect, GetColorByName(match_background_));
    RenderText(canvas, rect, text, matched && !match_color_.empty() ? GetColorByName(match_color_) : color, font,
               last ? style | platform::kTextEllipsis : style);
    if (last) return;
    rect.left = rect.right;
  }
}

// Button.

template <class T>
ButtonTemplate<T>::ButtonTemplate() {
  this->text_style_ |= platform::kTextCenter;
}

template <class T>
bool ButtonTemplate<T>::Activate() {
  if (!this->IsActivatable()) return false;
  // The handler may destroy this button, so nothing of it is used after the event; true means only
  // that the click was sent.
  if (Window* window = this->GetWindow()) window->SendEvent(this, kEventClick);
  return true;
}

// A repeated key is swallowed like the first press but activates nothing. When the keyboard is not
// enabled for the button, the key goes to the base class like other messages.
template <class T>
void ButtonTemplate<T>::HandleMessage(const EventArgs& args) {
  const bool key = args.type == kEventKeyDown && (args.key == platform::kKeySpace || args.key == platform::kKeyReturn);
  if (key && this->IsKeyboardEnabled()) {
    if (!args.lparam) Activate();  // once for each press
  } else if (args.type == kEventContextMenu && !this->IsMenuUsed()) {
    return;  // the menu of what lies below is not this button's
  } else {
    T::HandleMessage(args);
  }
}

// Check box.

template <class T>
void CheckBoxTemplate<T>::Selected(bool selected, bool send_event) {
  // Setting the same value again sends nothing, which also ends loops between handlers that select
  // each other. The member changes before the event, so a handler already sees the new selection.
  if (std::exchange(selected_, selected) == selected) return;
  this->Invalidate();
  Window* const window = this->GetWindow();
  if (window && send_event) window->SendEvent(this, selected ? kEventSelect : kEventUnSelect);
}

// The click handler runs in between and may destroy or disable this box, hence the flag taken
// beforehand and the second question. The selection is read after the click, so if the handler has
// just selected the box, it is turned off again.
template <class T>
bool CheckBoxTemplate<T>::Activate() {
  const WeakFlag alive = this->GetWeakFlag();
  if (!ButtonTemplate<T>::Activate()) return false;
  if (!alive.expired() && this->IsActivatable()) Selected(!selected_, true);
  return true;
}

template <class T>
void CheckBoxTemplate<T>::SetSelectedTextColor(std::string_view name) {
  selected_text_color_ = name;
  this->Invalidate();
}

template <class T>
void CheckBoxTemplate<T>::SetSelectedStateColor(ControlState state, std::string_view name) {
  selected_colors_.SetStateColor(state, name);
  this->Invalidate();
}

template <class T>
void CheckBoxTemplate<T>::SetSelectedStateImage(ControlState state, std::string_view image) {
  this->state_images_.SetStateImage(kImageSelected, state, image);
  this->ArrangeOrInvalidate();
}

template <class T>
void CheckBoxTemplate<T>::SetSelectedForeStateImage(ControlState state, std::string_view image) {
  this->state_images_.SetStateImage(kImageSelectedFore, state, image);
  this->ArrangeOrInvalidate();
}

// The longer names with "selected" in front are tried before the general patterns, and the base
// class comes last.
template <class T>
void CheckBoxTemplate<T>::SetAttribute(std::string_view name, std::string_view value) {
  if (name == "selected") {
    Selected(ReadBool(value), true);
  } else if (name == "selectedtextcolor") {
    SetSelectedTextColor(value);
  } else if (const auto fore = FindState(name, "selectedfore", "image")) {
    SetSelectedForeStateImage(*fore, value);
  } else if (const auto image = FindState(name, "selected", "image")) {
    SetSelectedStateImage(*image, value);
  } else if (const auto color = FindState(name, "selected", "color")) {
    SetSelectedStateColor(*color, value);
  } else {
    ButtonTemplate<T>::SetAttribute(name, value);
  }
}

// A box that has only a picture for the selected state still gets its size from it.
template <class T>
Image* CheckBoxTemplate<T>::GetEstimateImage() {
  Image* image = ButtonTemplate<T>::GetEstimateImage();
  return image ? image : this->state_images_.GetEstimateImage(kImageSelected);
}

template <class T>
void CheckBoxTemplate<T>::PaintStatusColor(platform::Canvas* canvas) {
  if (!selected_) return ButtonTemplate<T>::PaintStatusColor(canvas);
  selected_colors_.PaintStatusColor(canvas, *this, this->paint_rect());
}

template <class T>
void CheckBoxTemplate<T>::PaintStatusImage(platform::Canvas* canvas) {
  if (!selected_) return ButtonTemplate<T>::PaintStatusImage(canvas);
  // The order matters: the fore picture lies on top of the selected one.
  this->state_images_.PaintStatusImage(canvas, this, kImageSelected);
  this->state_images_.PaintStatusImage(canvas, this, kImageSelectedFore);
}

// A selected box draws its text in one piece, without the highlights of a search. The disabled
// colour beats the selected one, and the hot colour is not used.
template <class T>
void CheckBoxTemplate<T>::PaintText(platform::Canvas* canvas) {
  if (!selected_) return ButtonTemplate<T>::PaintText(canvas);
  const bool disabled = this->GetState() == kStateDisabled;
  const std::string& usual = this->GetStateTextColor(disabled ? kStateDisabled : kStateNormal);
  this->DrawLabel(canvas, disabled || selected_text_color_.empty() ? usual : selected_text_color_);
}

// Option.

template <class T>
OptionTemplate<T>::~OptionTemplate() {
  // The window keeps plain pointers in its groups, so this one must leave before it is gone.
  if (this->GetWindow() && !group_.empty()) this->GetWindow()->RemoveOptionGroup(group_, this);
}

// Works on a copy of weak references, since each handler may change the group or destroy members,
// and those are then skipped. Members are called with false and so do not start a round of their
// own. Without a window or a group there is nothing to do, and the result is true.
template <class T>
bool OptionTemplate<T>::DeselectOthers(bool send_event) {
  const WeakFlag alive = this->GetWeakFlag();
  const std::vector<Control*>* group = this->GetWindow() ? this->GetWindow()->GetOptionGroup(group_) : nullptr;
  if (!group) return true;
  const std::vector<WeakReference<Control>> members(group->begin(), group->end());  // callbacks may change the group
  for (const WeakReference<Control>& member : members) {
    if (member && member.get() != this) Deselect(member.get(), send_event);
  }
  return !alive.expired();
}

// The others are deselected before this one reports, so handlers see the old option go before the
// new one comes. Deselection is reported even without send_event: when A is selected silently
// while B was, B still sends kEventUnSelect and A sends nothing.
template <class T>
void OptionTemplate<T>::Selected(bool selected, bool send_event) {
  if (std::exchange(this->selected_, selected) == selected) return;
  this->Invalidate();
  if (selected && !DeselectOthers(send_event)) return;
  Window* const window = this->GetWindow();
  if (window && (send_event || !selected)) window->SendEvent(this, selected ? kEventSelect : kEventUnSelect);
}

// Goes past the check box to the button, because a click must not turn an option off. On an option
// that is already selected only the click is sent.
template <class T>
bool OptionTemplate<T>::Activate() {
  const WeakFlag alive = this->GetWeakFlag();
  if (!ButtonTemplate<T>::Activate()) return false;
  if (!alive.expired()) Selected(true, true);
  return true;
}

// The old group must be left under its old name, so that happens before the name changes. An
// option that is selected when it joins wins over the members already there; this comes last, as
// their handlers may destroy it.
template <class T>
void OptionTemplate<T>::SetGroup(std::string_view name) {
  if (group_ == name) return;
  Window* const window = this->GetWindow();
  if (window && !group_.empty()) window->RemoveOptionGroup(group_, this);
  group_ = name;
  if (!window || group_.empty()) return;
  window->AddOptionGroup(group_, this);
  if (this->selected_) DeselectOthers(true);
}

template <class T>
void OptionTemplate<T>::SetAttribute(std::string_view name, std::string_view value) {
  if (name == "group") {
    SetGroup(value);
  } else {
    CheckBoxTemplate<T>::SetAttribute(name, value);
  }
}

// Groups belong to windows. The option leaves the old one while the base class still knows it, and
// joins the new one only after the base class has taken it over. A null window only leaves.
template <class T>
void OptionTemplate<T>::SetWindow(Window* window, Box* parent, bool init) {
  Window* const old = this->GetWindow();
  if (old && old != window && !group_.empty()) old->RemoveOptionGroup(group_, this);
  CheckBoxTemplate<T>::SetWindow(window, parent, init);
  if (window && init && !group_.empty()) window->AddOptionGroup(group_, this);
}

// The bodies are in this file, so they exist only for the two bases named here; another base needs
// a line here and in the header for each class.
template class LabelTemplate<Control>;
template class LabelTemplate<Box>;
template class ButtonTemplate<Control>;
template class ButtonTemplate<Box>;
template class CheckBoxTemplate<Control>;
template class CheckBoxTemplate<Box>;
template class OptionTemplate<Control>;
template class OptionTemplate<Box>;

}  // namespace ui
