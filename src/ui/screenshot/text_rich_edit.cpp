/*
 * Lets the text box be dragged by its frame and grow with its text. HandleMessage asks FindHandle
 * what lies under the pointer, starts drag_ on a press and passes later moves through it to
 * SetBox, where box_ and the layout change together. What the frame does not take goes on to
 * RichEdit.
 */
#include "ui/screenshot/text_rich_edit.h"

#include <algorithm>

#include "ui/framework/global_resources.h"

namespace ui {
namespace {

constexpr int kHandleHalfSize = 3;

}  // namespace

void TextRichEdit::SetBox(const Rect& box) {
  // The box kept may differ from the one asked for, so callers that need the result must read box_
  // again.
  box_ = screenshot::MoveInside(box, GetBounds());
  SetMarginInPixels({box_.left, box_.top, 0, 0});
  SetFixedWidthInPixels(box_.width());
  SetFixedHeightInPixels(box_.height());
  GetParent()->Invalidate();  // the handles stick out
}

Rect TextRichEdit::GetTextBox() const {
  return Deflate(box_, GetLayout()->GetPadding());
}

void TextRichEdit::FitToText() {
  // Three lines of 20 pixels in a text box 45 high miss 15, so the bottom moves down by 15. A
  // negative result is ignored: the box does not shrink when text is deleted.
  const int missing = GetLineCount() * platform::GetLineHeight(GetFont()) - GetTextBox().height();
  if (missing > 0) SetBox({box_.left, box_.top, box_.right, box_.bottom + missing});
}

Rect TextRichEdit::GetBounds() const {
  return {0, 0, GetParent()->GetWidth(), GetParent()->GetHeight()};
}

screenshot::Handle TextRichEdit::FindHandle(Point point) const {
  // The text area is tested first, so the squares take no clicks from it.
  if (GetPaddingPos().Contains(point)) return screenshot::kNoHandle;
  // Only the inner half of a square lies in the box.
  const screenshot::Handle handle = screenshot::HitTestHandle(GetPos(), Scale(2 * kHandleHalfSize), point);
  // The frame between the squares counts as kMiddle, which makes it the place to grab the whole
  // box.
  return handle == screenshot::kNoHandle ? screenshot::kMiddle : handle;
}

void TextRichEdit::HandleMessage(const EventArgs& args) {
  const Rect parent = GetParent()->GetPos();
  // box_ is measured from the parent's corner, so the drag needs its points from there too;
  // FindHandle compares with GetPos and takes the point as it came.
  const Point in_parent = {args.mouse_point.x - parent.left, args.mouse_point.y - parent.top};
  const screenshot::Handle handle = FindHandle(args.mouse_point);
  const bool is_press = args.type == kEventButtonDown || args.type == kEventPressAgain;
  if (args.type == kEventSetCursor && handle != screenshot::kNoHandle) {
    platform::SetCursor(window_->GetHandle(), screenshot::GetHandleCursor(handle));
  } else if (is_press && handle != screenshot::kNoHandle) {
    drag_.emplace(box_, GetBounds(), handle, in_parent);
  } else if (args.type == kEventMouseMove && drag_) {
    SetBox(drag_->MoveTo(in_parent));
  } else {
    RichEdit::HandleMessage(args);
  }
}

void TextRichEdit::CancelPress() {
  // Moves go to the drag until this reset.
  drag_.reset();
  RichEdit::CancelPress();
}

void TextRichEdit::PaintBorder(platform::Canvas* canvas) {
  const uint32_t color = GetColorByName("sk_theme_text");
  canvas->DrawRect(GetPos(), {.color = color, .width = double(Scale(1)), .dashed = true});
  screenshot::PaintHandles(canvas, GetPos(), Scale(kHandleHalfSize), color);
}

}  // namespace ui
