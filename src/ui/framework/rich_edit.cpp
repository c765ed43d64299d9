/*
 * Holds the settings of the edit and passes text, selection and looks on to `engine_`, which owns
 * the text itself. Links, colour names and prompts are kept here. The engine answers a change
 * through OnTextChanged and OnSelectionChanged, which run handlers that may destroy the edit; a
 * method that goes on after a change therefore holds a weak flag and asks it first. Attributes of
 * a skin mostly end in the same setters as calls from code, and what needs a window is applied
 * again in DoInit.
 */
#include "ui/framework/rich_edit.h"

#include "shared/utf8.h"
#include "ui/framework/global_resources.h"
#include "ui/framework/render.h"
#include "ui/framework/string_util.h"

namespace ui {
namespace {

constexpr int kDefaultFont = 2;
constexpr char kPasswordCharacter[] = "●";

}  // namespace

RichEdit::RichEdit()
    : password_character_(kPasswordCharacter),
      font_(kDefaultFont),
      prompt_font_(kDefaultFont),
      text_color_(GetDefaultTextColorName()),
      normal_text_color_(text_color_),
      disabled_text_color_(text_color_) {
  engine_.SetMultiLine(true);
  engine_.SetWrap(true);
}

RichEdit::~RichEdit() {
  // The window would otherwise go on passing keys to an edit that is gone.
  if (window_) window_->RemoveMessageFilter(this);
}

void RichEdit::SetWindow(Window* window, Box* parent, bool init) {
  // Comes before the base call, while `window_` still is the window where the filter was added.
  if (window_ && (window != window_ || !parent)) window_->RemoveMessageFilter(this);
  ScrollableBox::SetWindow(window, parent, init);
}

void RichEdit::DoInit() {
  // ApplyFont does nothing without a window, so a font chosen earlier reaches the engine here.
  ApplyFont();
  ApplyColors();
}

// Text.

void RichEdit::SetText(std::string_view text) {
  // Links are positions in the old text and mean nothing in the new one. The engine gets the text
  // last, because its callbacks may destroy the edit and nothing here is touched after that.
  links_.clear();
  ScrollText({});
  engine_.SetText(std::string(text));
}

void RichEdit::SetSel(int from, int to) {
  // SetSel(-1, -1) puts the caret behind the last character: `from` becomes the length, and the
  // engine takes a `to` of -1 as the end.
  engine_.SetSelection(from < 0 ? GetTextLength() : from, to);
}

void RichEdit::SetSelNone() {
  int from = 0, to = 0;
  GetSel(&from, &to);
  if (from != to) engine_.SetSelection(to, to);
}

std::string RichEdit::GetSelText() const {
  int from = 0, to = 0;
  GetSel(&from, &to);
  return engine_.GetRange(from, to);
}

void RichEdit::ReplaceSel(std::string_view text, bool can_undo) {
  engine_.Replace(std::string(text), can_undo);
}

void RichEdit::AppendText(std::string_view text, bool can_undo) {
  const WeakFlag alive = GetWeakFlag();
  SetSel(-1, -1);
  // Moving the caret already runs the selection callback, so the edit may be gone before the text
  // is added.
  if (!alive.expired()) ReplaceSel(text, can_undo);
}

void RichEdit::AppendLinkText(std::string_view text, std::string_view color, std::string_view data) {
  if (!rich_ || text.empty() || color.empty()) return;
  const WeakFlag alive = GetWeakFlag();
  int from = 0, to = 0;
  GetSel(&from, &to);
  ReplaceSel(text, false);
  if (alive.expired()) return;
  int caret = 0;
  GetSel(&caret, &to);
  // The end is read from the caret, since `text` has bytes while positions count UTF-16 units, and
  // the length limit may have cut it. With 5 to 8 selected, inserting "news" leaves the caret at 9
  // and the link covers 5 to 9, without 9.
  if (to <= from) return;  // there was no room
  links_.push_back({from, to, std::string(data)});
  engine_.SetRangeColor(from, to, GetColorByName(color));
}

bool RichEdit::GetLinkAtPoint(Point point, std::string* data) const {
  data->clear();
  if (links_.empty()) return false;
  const Point place = ToText(point);
  const int gap = engine_.GetPositionAt(place);  // the nearest one between two characters
  // A point on the right half of character 4 is nearest to gap 5, whose character does not contain
  // it, so 4 is tried. On the left half the gap is 4 itself. Beside the end of a line neither
  // contains the point, and there is no link.
  const int character = engine_.GetCharacterRect(gap).Contains(place) ? gap : gap - 1;
  if (character < 0 || !engine_.GetCharacterRect(character).Contains(place)) return false;
  for (const Link& link : links_) {
    if (character < link.from || character >= link.to) continue;
    *data = link.data;
    return true;
  }
  return false;
}

void RichEdit::OnTextChanged() {
  Invalidate();
  // Without a parent the edit is not in a window's tree yet, and nobody is told. Sending is the
  // last step, as a handler may destroy the edit.
  if (window_ && GetParent() && !text_change_suppressed_) window_->SendEvent(this, kEventTextChange);
}

void RichEdit::OnSelectionChanged() {
  const auto selected = selected_;  // it may be replaced
  if (selected) selected(&engine_);
}

// Rules.

void RichEdit::SetReadOnly(bool on) {
  read_only_ = on;
  engine_.SetReadOnly(on);
  UpdateInputMethod();
  Invalidate();
}

void RichEdit::SetPassword(bool on) {
  password_ = on;
  engine_.SetPasswordCharacter(on ? password_character_ : "");
  UpdateInputMethod();
}

void RichEdit::SetPasswordChar(std::string_view character) {
  password_character_ = character.empty() ? kPasswordCharacter : character;  // never shown as it is
  // Hands the new character to the engine if the password mode is on; otherwise it is just kept
  // for later.
  SetPassword(password_);
}

void RichEdit::SetMultiLine(bool on) {
  multi_line_ = on;
  engine_.SetMultiLine(on);
  Arrange();
}

void RichEdit::SetWordWrap(bool on) {
  engine_.SetWrap(on);
  Arrange();
}

// Looks.

void RichEdit::ApplyFont() {
  // A font with a number comes from the window, so there is none to set before that.
  if (window_) engine_.SetFont(GetFont());
}

// What is selected is hidden by giving it the looks of the rest.
void RichEdit::ApplyColors() {
  const uint32_t color = GetColorByName(text_color_);
  const bool shown = IsFocused() || always_shows_selection_;
  engine_.SetColor(color);
  // The letters keep their colour when selected; the background alone marks them, and 0 is fully
  // transparent.
  engine_.SetSelectionColors(color, shown ? GetColorByName("accent_tint_2") : 0);
}

void RichEdit::SetNoHideSel(bool on) {
  always_shows_selection_ = on;
  ApplyColors();
}

void RichEdit::SetFont(int index) {
  // The prompt follows the font, so a prompt font of its own has to be set after this one. The
  // attributes "font" and "promptfont" depend on the same order.
  font_ = prompt_font_ = index;
  own_font_ = nullptr;
  ApplyFont();
}

void RichEdit::SetFont(const platform::FontSpec& font) {
  own_font_ = platform::GetFont(font);
  ApplyFont();
}

platform::FontPtr RichEdit::GetFont() const {
  // A font given by its description wins over the number. Null when there is neither such a font
  // nor a window.
  return own_font_ || !window_ ? own_font_ : window_->GetFont(font_);
}

void RichEdit::SetPromptFont(int index) {
  prompt_font_ = index;
  Invalidate();
}

void RichEdit::SetPromptText(std::string_view text) {
  if (prompt_text_ == text) return;
  prompt_text_ = text;
  Invalidate();
}

void RichEdit::SetPromptTextId(std::string_view id) {
  if (prompt_text_id_ == id) return;
  prompt_text_id_ = id;
  Invalidate();
}

std::string RichEdit::GetPromptText() const {
  return prompt_text_.empty() ? GetStringById(prompt_text_id_) : prompt_text_;
}

void RichEdit::SetFocusedImage(std::string_view image) {
  focused_image_.Set(image);
  Invalidate();
}

void RichEdit::SetTextColor(std::string_view name) {
  if (text_color_ == name) return;
  // The normal and disabled colours stay as they are, so the next SetEnabled replaces a colour set
  // here.
  text_color_ = name;
  ApplyColors();
}

void RichEdit::SetEnabled(bool enabled) {
  ScrollableBox::SetEnabled(enabled);
  SetTextColor(enabled ? normal_text_color_ : disabled_text_color_);
}

void RichEdit::SetReEstimateSize() {
  ScrollableBox::SetReEstimateSize();
  // The font is fetched again before the callback runs, so objects made anew there meet the text
  // in its new size. The callback is called through a copy, as it may set another one or destroy
  // the edit.
  ApplyFont();
  const auto re_estimated = re_estimated_;
  if (re_estimated) re_estimated(this);
}

void RichEdit::SetAttribute(std::string_view name, std::string_view value) {
  const bool on = ReadBool(value);
  if (name == "wanttab") {
    want_tab_ = on;
  } else if (name == "wantreturnmsg") {
    want_return_ = on;
  } else if (name == "returnmsgwantctrl") {
    return_with_ctrl_ = on;
  } else if (name == "rich") {
    SetRich(on);
  } else if (name == "multiline") {
    SetMultiLine(on);
  } else if (name == "readonly") {
    SetReadOnly(on);
  } else if (name == "endellipsis") {
    if (on) align_ |= platform::kTextEllipsis;  // of one line, while it has not the focus
  } else if (name == "password") {
    SetPassword(on);
  } else if (name == "number") {
    number_only_ = on;
  } else if (name == "align") {
    align_ = ReadAlign(value, align_);
    engine_.SetAlign(align_);
    Arrange();
  } else if (name == "focusedimage") {
    SetFocusedImage(value);
  } else if (name == "font") {
    SetFont(ReadInt(value));
  } else if (name == "promptfont") {
    SetPromptFont(ReadInt(value));
  } else if (name == "text") {
    SetText(value);
  } else if (name == "textid") {
    SetText(GetStringById(value));
  } else if (name == "normaltextcolor") {
    normal_text_color_ = Trim(value);
    // Just stored while the edit is disabled; SetEnabled brings it out later. The disabled colour
    // works the other way round.
    if (IsEnabled()) SetTextColor(normal_text_color_);
  } else if (name == "disabledtextcolor") {
    disabled_text_color_ = Trim(value);
    if (!IsEnabled()) SetTextColor(disabled_text_color_);
  } else if (name == "prompttext") {
    SetPromptText(value);
  } else if (name == "prompttextid") {
    SetPromptTextId(value);
  } else if (name == "promptcolor") {
    prompt_color_ = Trim(value);
  } else if (name == "caretcolor") {
    caret_color_ = Trim(value);
  } else {
    // A text that scrolls sideways does not wrap.
    if (name == "autohscroll" || (name == "hscrollbar" && on)) SetWordWrap(!on);
    // "hscrollbar" has two effects: when on it ends the wrapping, and on or off it goes to the
    // base class too. "autohscroll" concerns the wrapping alone and stops here.
    if (name != "autohscroll") ScrollableBox::SetAttribute(name, value);
  }
}

int CountDisplayWidth(std::string_view text) {
  int width = 0;
  for (size_t position = 0; position < text.size();) {
    // NextCharacter moves `position` on, which is what ends the loop. "ab●" counts 1 + 1 + 2 = 4;
    // a tab lies outside the printable range and counts 2.
    const char32_t character = shared::NextCharacter(text, &position);
    width += character >= U' ' && character <= U'~' ? 1 : 2;
  }
  return width;
}

std::string GetPasswordEditText(const RichEdit& edit) {
  return edit.GetText();
}

}  // namespace ui
