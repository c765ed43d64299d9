/*
 * Measures the text, shares the room between it and the scroll bars, and keeps the caret in sight.
 * PlaceText works out `view_` and `text_size_`, and ScrollText keeps `scroll_` within what they
 * allow. The engine reports new sizes and caret places while it is being measured too, and
 * `placing_text_` holds those reports back until the layout is settled. Three systems of
 * coordinates meet here: the text, the layout and the window; ToText and ToWindow lead from one
 * end to the other.
 */
#include <algorithm>

#include "platform/window/canvas.h"
#include "ui/framework/global_resources.h"
#include "ui/framework/render.h"
#include "ui/framework/rich_edit.h"
#include "ui/framework/timer_manager.h"

namespace ui {
namespace {

constexpr int kBlinkMs = 500;

}  // namespace

// Sizes.

Size RichEdit::GetNaturalSize(int width) {
  const Size size = engine_.GetNaturalSize(width);
  // The caret behind the last character of the longest line needs room as well.
  return {size.width + GetCaretWidth(), size.height};
}

Size RichEdit::EstimateText(Size available, bool* by_width) {
  const Rect padding = GetLayout()->GetPadding();
  const int sides = padding.left + padding.right;
  const int fixed = GetFixedWidth(true);
  *by_width |= multi_line_ && (fixed == kStretch || (fixed == kAuto && GetMaxWidth() < 0));
  // At least 1, because a width of 0 asks for the longest line without wrapping.
  const Size text = GetNaturalSize(std::max(GetOfferedWidth(available) - sides, 1));
  return {text.width + sides, text.height + padding.top + padding.bottom};
}

void RichEdit::OnContentSize(Size) {
  // FitText sets the width of the engine, which may report a size; answering would enter PlaceText
  // again.
  if (placing_text_) return;
  if (IsFocused()) follows_caret_ = true;  // it was typed
  if (IsAutoSized()) {
    ArrangeAncestor();
  } else {
    PlaceText();
  }
}

void RichEdit::PlaceContent() {
  const WeakFlag alive = GetWeakFlag();
  // The version of Box, since PlaceText looks after the bars itself.
  Box::PlaceContent();
  if (!alive.expired()) PlaceText();
}

void RichEdit::FitText() {
  const int width = std::max(view_.width(), 1);
  engine_.SetWidth(width);
  text_size_ = engine_.GetNaturalSize(width);
  // Room for the caret is added only to a text that is too wide already. At a width of 100 and a
  // caret of 1, a text of 140 becomes 141, but one of 100 stays 100 and calls for no bar.
  if (text_size_.width > width) text_size_.width += GetCaretWidth();
}

// A bar takes its room from the text. It is there when the text does not fit without it.
void RichEdit::PlaceText() {
  const Rect room = GetPaddingPos();
  if (room.empty()) return;
  const WeakFlag alive = GetWeakFlag();
  const ScrollBar *const vertical = GetVerticalScrollBar(), *const horizontal = GetHorizontalScrollBar();
  const int beside = vertical ? vertical->GetFixedWidth() : 0;
  placing_text_ = true;
  view_ = room;
  if (vertical && vertical->IsUsable()) view_.right -= beside;  // as it was: most changes keep it
  FitText();
  // Measured as if the vertical bar were there, so this answer does not depend on whether it is.
  if (horizontal && text_size_.width > room.width() - beside) view_.bottom -= horizontal->GetFixedHeight();
  // A long text does not fit anyway, and would take its time to show it.
  if (view_.right != room.right && text_size_.height < 2 * view_.height()) {
    view_.right = room.right;
    FitText();
  }
  // In a room of 200 by 100 with a bar of 10, the first fit may be at 190. A text 150 high is
  // tried at 200, and if it is still higher than 100 it goes back to 190. One 250 high stays at
  // 190 after a single fit.
  if (vertical && view_.right == room.right && text_size_.height > view_.height()) {
    view_.right -= beside;
    FitText();
  }
  if (!multi_line_) {
    // One line gets a view as high as itself. In a room 40 high a text of 20 leaves 20 to spare,
    // so centred it starts 10 lower and at the bottom 20 lower.
    const int spare = room.height() - text_size_.height;
    view_.top += align_ & platform::kTextBottom ? spare : align_ & platform::kTextVCenter ? spare / 2 : 0;
    view_.bottom = view_.top + text_size_.height;
  }
  placing_text_ = false;
  // The bars compare with the whole room, so what the view lacks is added to the text. With a room
  // 200 wide, a view of 190 and a text of 190 this gives 200: nothing to scroll.
  ProcessVScrollBar(
      GetPos(), {text_size_.width + room.width() - view_.width(), text_size_.height + room.height() - view_.height()});
  if (alive.expired()) return;
  if (follows_caret_ && IsFocused()) {
    ScrollToCaret();
  } else {
    // The old position is given again to bring it within the new limits.
    ScrollText(scroll_);
  }
}

// Scrolling.

void RichEdit::ScrollText(Point to) {
  // The inner maximum keeps the upper limit from falling below 0 when the text is smaller than the
  // view.
  to = {std::clamp(to.x, 0, std::max(text_size_.width - view_.width(), 0)),
        std::clamp(to.y, 0, std::max(text_size_.height - view_.height(), 0))};
  if (ScrollBar* const bar = GetVerticalScrollBar()) bar->SetScrollPos(to.y);
  if (ScrollBar* const bar = GetHorizontalScrollBar()) bar->SetScrollPos(to.x);
  if (std::exchange(scroll_, to) != to) Invalidate();
}

void RichEdit::ScrollToCaret() {
  // A slide still running would carry the view away from the caret again.
  StopScroll();
  follows_caret_ = true;
  const int right = caret_.left + GetCaretWidth();
  // Moves no further than needed. In a view 100 wide at 0, a caret 1 wide at 130 leads to 31, just
  // inside the right edge. From 50, a caret at 20 leads to 20.
  ScrollText({std::min(std::max(scroll_.x, right - view_.width()), caret_.left),
              std::min(std::max(scroll_.y, caret_.bottom - view_.height()), caret_.top)});
  ShowCaret();
}

void RichEdit::DidScroll() {
  const Size position = GetScrollPos();
  // A direction without a bar keeps its position, which the base class does not know.
  if (GetVerticalScrollBar()) scroll_.y = position.height;
  if (GetHorizontalScrollBar()) scroll_.x = position.width;
  follows_caret_ = false;
}

// Without the slide, which moves children only.
void RichEdit::EndDown(bool arrange, bool) {
  ScrollableBox::EndDown(arrange, false);
}

// Places.

Point RichEdit::GetTextOrigin() const {
  return {view_.left - scroll_.x, view_.top - scroll_.y};
}

Point RichEdit::ToText(Point point) const {
  const Point origin = GetTextOrigin(), scroll = GetScrollOffset();
  // The offset leads from the window to the layout, the origin from there to the text. With a view
  // at 20, the text scrolled by 5 and an offset of 10, a point at 50 is at 50 + 10 - 15 = 45.
  // ToWindow does the reverse.
  return {point.x + scroll.x - origin.x, point.y + scroll.y - origin.y};
}

Rect RichEdit::ToWindow(const Rect& rect) const {
  const Point origin = GetTextOrigin(), scroll = GetScrollOffset();
  return platform::Offset(rect, origin.x - scroll.x, origin.y - scroll.y);
}

int RichEdit::CharFromPos(Point point) const {
  return engine_.GetPositionAt(ToText(point));
}

Point RichEdit::PosFromChar(int position) const {
  const Rect place = ToWindow(engine_.GetCharacterRect(position));
  return {place.left, place.top};
}

// Painting.

void RichEdit::OnInvalidate(const Rect& rect) {
  if (!window_ || !IsVisible()) return;
  const Rect view{scroll_.x, scroll_.y, scroll_.x + view_.width(), scroll_.y + view_.height()};
  // Widened because PaintCaret may draw the caret further left than the engine has it.
  const Rect with_caret{rect.left - GetCaretWidth(), rect.top, rect.right + GetCaretWidth(), rect.bottom};
  const Rect seen = platform::Intersect(view, with_caret);
  if (!seen.empty()) window_->Invalidate(ToWindow(seen));
}

void RichEdit::PaintStatusImage(platform::Canvas* canvas) {
  if (read_only_) return;
  if (!IsFocused() || !DrawImage(canvas, &focused_image_)) ScrollableBox::PaintStatusImage(canvas);
}

void RichEdit::PaintText(platform::Canvas* canvas) {
  // Text still being composed takes the place of the prompt, even while the length is 0.
  if (!read_only_ && !composing_ && GetTextLength() == 0) PaintPrompt(canvas);
  if ((align_ & platform::kTextEllipsis) && !multi_line_ && !IsFocused() && text_size_.width > view_.width()) {
    return RenderText(canvas, view_, GetText(), GetColorByName(text_color_), GetFont(),
                      platform::kTextSingleLine | platform::kTextVCenter | platform::kTextEllipsis);
  }
  engine_.Paint(canvas, view_, scroll_);
  PaintCaret(canvas);
}

void RichEdit::PaintPrompt(platform::Canvas* canvas) const {
  const uint32_t across = align_ & (platform::kTextCenter | platform::kTextRight);
  const uint32_t one_line = platform::kTextSingleLine | platform::kTextVCenter | platform::kTextEllipsis;
  RenderText(canvas, view_, GetPromptText(), GetColorByName(prompt_color_), window_->GetFont(prompt_font_),
             across | (multi_line_ ? 0 : one_line));
}

void RichEdit::DrawObject(int id, platform::Canvas* canvas, const Rect& rect, bool selected) {
  // Objects hide their selection under the same condition as the letters in ApplyColors.
  if (draw_object_) draw_object_(id, canvas, rect, selected && (IsFocused() || always_shows_selection_));
}

// The caret.

void RichEdit::OnCaretMoved(const Rect& caret) {
  caret_ = caret;
  // While the text is being placed the caret is just remembered, since the view is not final;
  // PlaceText scrolls to it at the end.
  if (!placing_text_ && IsFocused()) ScrollToCaret();
}

Rect RichEdit::GetPartToShow() const {
  if (!multi_line_) return GetPos();
  const Point origin = GetTextOrigin();
  // Cut to the edit, as the caret may be scrolled out of it.
  return platform::Intersect(platform::Offset(caret_, origin.x, origin.y), GetPos());
}

// It shows at once wherever it goes, and blinks from then on.
void RichEdit::ShowCaret() {
  platform::SetCaretRect(window_->GetHandle(), ToWindow(caret_));
  caret_on_ = true;
  OnInvalidate(caret_);
  const auto blink = [this] {
    caret_on_ = !caret_on_;
    OnInvalidate(caret_);
  };
  // Each move starts the timer anew, so the caret stays lit for the full 500 ms after it and does
  // not flicker during typing.
  TimerManager::GetInstance()->AddTimer(blink_.CancelAndGetWeakFlag(), blink, kBlinkMs, -1);
}

void RichEdit::PaintCaret(platform::Canvas* canvas) const {
  int from = 0, to = 0;
  GetSel(&from, &to);
  if (!HasKeys() || !caret_on_ || from != to || (read_only_ && caret_hidden_when_read_only_)) return;
  const Point origin = GetTextOrigin();
  Rect place = platform::Offset(caret_, origin.x, origin.y);
  // A caret 20 high loses 2 at either end and is drawn 16 high; below 10 nothing is cut.
  const int trimmed = place.height() / 10;  // about as high as the letters
  // Behind a line that fills the view the caret would fall just outside. With the right edge at
  // 100 and a width of 1 it is drawn at 99.
  place.left = std::min(place.left, view_.right - GetCaretWidth());
  place = {place.left, place.top + trimmed, place.left + GetCaretWidth(), place.bottom - trimmed};
  const ClipRect clip(canvas, view_);
  DrawColor(canvas, place, GetColorByName(caret_color_));
}

}  // namespace ui
