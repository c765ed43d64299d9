#pragma once

#include <optional>

#include "ui/framework/box.h"
#include "ui/screenshot/drawing.h"
#include "ui/screenshot/handles.h"

namespace ui {

class TextRichEdit;
class TrackerWindow;

// The frozen desktop: dark, but for the selection.
class DeskTopControl final : public Control {
 public:
  explicit DeskTopControl(const TrackerWindow* owner) : owner_(owner) {}

 protected:
  void PaintBkImage(platform::Canvas* canvas) override;

 private:
  const TrackerWindow* const owner_;
};

// Lies exactly over the selection of a screenshot. Without a tool the pointer moves and sizes the selection, with one
// it draws. The window hands it the pointer, since the handles stick out of it.
class CanvasContainer final : public Box {
 public:
  explicit CanvasContainer(TrackerWindow* owner) : owner_(owner) {}

  screenshot::Handle HitTestHandle(Point point) const;  // kMiddle: elsewhere in the selection
  bool Press(Point point);                              // false: nothing begins there
  void Drag(Point point, bool shift);
  void Release();
  bool IsPressed() const { return adjusting_ || stroke_; }

  bool CommitText();         // ends the text that is being typed. True: it was empty, and is dropped
  void ApplyTextSettings();  // the owner's colour and size to that text
  bool IsEditingText() const;
  void Undo();
  void Clear();
  const ScreenshotOperationManager& GetOperationManager() const { return drawings_; }

  platform::ImagePtr RenderSelection() const;  // desktop and drawings, without frames. Null: the selection is empty

 protected:
  void PaintBkImage(platform::Canvas* canvas) override;
  void PaintBorder(platform::Canvas* canvas) override;

 private:
  TextRichEdit* GetTextBox() const;
  void BeginDrawing(Point point);
  void BeginTyping(Rect box);
  Point ToSelection(Point point) const;

  TrackerWindow* const owner_;
  ScreenshotOperationManager drawings_;
  std::optional<screenshot::HandleDrag> adjusting_;
  std::optional<Stroke> stroke_;  // of the last drawing
};

}  // namespace ui
