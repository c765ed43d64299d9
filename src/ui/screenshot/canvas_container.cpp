/*
 * Turns pointer input into a changed selection or into drawings, and paints both. Press starts
 * either a handle drag or a stroke, Drag feeds whichever is active, and Release ends it. Text
 * takes longer: its record stays kEditedText while the user types in the edit control, until
 * CommitText copies the lines into it. Only the last record can be in that state, so whatever adds
 * or removes records commits the text first.
 */
#include "ui/screenshot/canvas_container.h"

#include <algorithm>

#include "ui/framework/global_resources.h"
#include "ui/framework/render.h"
#include "ui/screenshot/text_rich_edit.h"
#include "ui/screenshot/tracker_window.h"

namespace ui {
namespace {

// The reach for the pointer is a little larger than the painted square, which makes the handles
// easier to catch.
constexpr int kHandleReach = 4, kHandleHalfSize = 3;
constexpr Size kClickedTextBox = {80, 40};

}  // namespace

void DeskTopControl::PaintBkImage(platform::Canvas* canvas) {
  canvas->DrawImage(owner_->GetMaskBitmap(), paint_rect(), paint_rect());
  const Rect bright = platform::Intersect(paint_rect(), owner_->GetSelectionRect());
  if (!bright.empty()) canvas->DrawImage(owner_->GetCaptureBitmap(), bright, bright);
}

// The pointer.

screenshot::Handle CanvasContainer::HitTestHandle(Point point) const {
  const Rect selection = owner_->GetSelectionRect();
  // Handles go before the inside, since half of each square lies within the selection.
  const screenshot::Handle handle = screenshot::HitTestHandle(selection, Scale(kHandleReach), point);
  return handle == screenshot::kNoHandle && selection.Contains(point) ? screenshot::kMiddle : handle;
}

bool CanvasContainer::Press(Point point) {
  // With a tool chosen the handles do not react, and a press outside the selection starts nothing.
  if (owner_->GetTool() != DrawInfo::kNone) {
    if (owner_->GetSelectionRect().Contains(point)) BeginDrawing(point);
  } else if (const screenshot::Handle handle = HitTestHandle(point); handle != screenshot::kNoHandle) {
    adjusting_.emplace(owner_->GetSelectionRect(), owner_->GetScreenRect(), handle, point);
  }
  return IsPressed();
}

void CanvasContainer::BeginDrawing(Point point) {
  // Has to precede Add: IsEditingText looks at the last record alone, and a new one on top would
  // leave the typed text unfinished.
  CommitText();
  drawings_.Add({.type = owner_->GetTool(), .pen_width = owner_->GetPenWidth(), .color_name = owner_->GetColorName()});
  stroke_.emplace(drawings_.GetLast(), ToSelection(point));
  if (!IsEditingText()) return;
  GetTextBox()->SetText("");
  GetTextBox()->SetBox(drawings_.GetLast()->box);
  GetTextBox()->SetVisible(true);
}

void CanvasContainer::Drag(Point point, bool shift) {
  if (adjusting_) owner_->SetSelectionRect(adjusting_->MoveTo(point));
  if (!stroke_) return;
  stroke_->MoveTo(drawings_.GetLast(), ToSelection(point), shift);
  if (IsEditingText()) GetTextBox()->SetBox(drawings_.GetLast()->box);
  Invalidate();
}

// A click that drew nothing leaves no step to undo.
void CanvasContainer::Release() {
  adjusting_.reset();
  // Takes the stroke and clears it in one step. Without one, as after moving the selection,
  // nothing is left to do.
  if (!std::exchange(stroke_, std::nullopt)) return;
  const DrawInfo& drawn = *drawings_.GetLast();
  if (IsEditingText()) return BeginTyping(drawn.box);
  // A click leaves a box of 0 by 0 and one point. An arrow or a pen line has no box but at least
  // two points once it has moved, and a flat rectangle of 20 by 0 stays too.
  if (drawn.box.width() == 0 && drawn.box.height() == 0 && drawn.points.size() < 2) drawings_.Undo();
}

// With the selection starting at x = 100, a pointer at 130 gives 30, and one at 90 is held at the
// edge and gives 0.
Point CanvasContainer::ToSelection(Point point) const {
  const Rect selection = owner_->GetSelectionRect();
  point = screenshot::ClampPoint(point, selection);
  return {point.x - selection.left, point.y - selection.top};
}

// Text.

TextRichEdit* CanvasContainer::GetTextBox() const {
  return dynamic_cast<TextRichEdit*>(FindSubControl("text"));
}

bool CanvasContainer::IsEditingText() const {
  return !drawings_.IsEmpty() && drawings_.GetRecords().back().type == DrawInfo::kEditedText;
}

// A hand that trembles in a click gives a box that no letter fits in.
void CanvasContainer::BeginTyping(Rect box) {
  const int least = owner_->GetScaledFontSize();
  // One short side is enough to enlarge both: at a scale of 1, a box of 5 by 50 becomes 85 by 90.
  // Only the edit control gets this box; the record takes its final one in CommitText.
  if (box.width() < least || box.height() < least) {
    box.right += Scale(kClickedTextBox.width);
    box.bottom += Scale(kClickedTextBox.height);
  }
  GetTextBox()->SetBox(box);
  ApplyTextSettings();
}

void CanvasContainer::ApplyTextSettings() {
  if (!IsEditingText()) return;
  TextRichEdit* const edit = GetTextBox();
  edit->SetTextColor(owner_->GetColorName());
  edit->SetFont(GetDrawingFont(owner_->GetScaledFontSize()));
  edit->FitToText();
  edit->SetFocus();
}

bool CanvasContainer::CommitText() {
  if (!IsEditingText()) return false;
  stroke_.reset();
  TextRichEdit* const edit = GetTextBox();
  const bool empty = edit->GetTextLength() == 0;
  DrawInfo* const record = drawings_.GetLast();
  // From here on PaintDrawings paints the record; until now the edit control alone showed the
  // text. It also makes IsEditingText false, so a second call does nothing.
  record->type = DrawInfo::kText;
  record->color_name = owner_->GetColorName();
  record->font_size = owner_->GetScaledFontSize();
  record->box = edit->GetTextBox();
  for (int line = 0; line < edit->GetLineCount(); ++line) record->lines.push_back(edit->GetLine(line));
  if (empty) drawings_.Undo();
  edit->SetVisible(false);
  GetWindow()->Invalidate(owner_->GetScreenRect());
  return empty;
}

void CanvasContainer::Undo() {
  // Dropping an empty text counts as the undo. A text with letters is committed first and then
  // removed below as one step.
  if (CommitText()) return;
  // A stroke belongs to the last record. If it went on, the next Drag would reshape an older
  // drawing, or find none.
  stroke_.reset();
  drawings_.Undo();
  Invalidate();
}

void CanvasContainer::Clear() {
  CommitText();
  stroke_.reset();
  adjusting_.reset();
  drawings_.Clear();
}

// Painting.

platform::ImagePtr CanvasContainer::RenderSelection() const {
  const Rect selection = owner_->GetSelectionRect();
  const auto picture = platform::Image::Make(selection.width(), selection.height());
  if (!picture) return nullptr;
  platform::Canvas canvas(picture);
  canvas.DrawImage(owner_->GetCaptureBitmap(), selection, {0, 0, selection.width(), selection.height()});
  // Text that is still being typed is not painted here; it has to be committed before.
  PaintDrawings(&canvas, drawings_.GetRecords());
  return picture;
}

void CanvasContainer::PaintBkImage(platform::Canvas* canvas) {
  // The clip is in window coordinates, so it is set before the transform moves the origin to the
  // corner of the selection, from which the records count.
  const ClipRect clip(canvas, paint_rect());
  canvas->PushTransform(GetPos().left, GetPos().top);
  PaintDrawings(canvas, drawings_.GetRecords());
  canvas->PopTransform();
}

void CanvasContainer::PaintBorder(platform::Canvas* canvas) {
  Box::PaintBorder(canvas);
  screenshot::PaintHandles(canvas, GetPos(), Scale(kHandleHalfSize), GetColorByName("sk_theme_text"));
}

}  // namespace ui
