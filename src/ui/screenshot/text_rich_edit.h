#pragma once

#include <optional>

#include "ui/framework/rich_edit.h"
#include "ui/screenshot/handles.h"

namespace ui {

// The box in which a text on a screenshot is typed. Its padding is a frame by which it is moved and sized, within its
// parent.
class TextRichEdit final : public RichEdit {
 public:
  void SetBox(const Rect& box);  // from the parent's corner
  const Rect& GetBox() const { return box_; }
  Rect GetTextBox() const;  // without the frame
  void FitToText();         // higher, as far as there is room

  void HandleMessage(const EventArgs& args) override;
  void CancelPress() override;

 protected:
  void PaintBorder(platform::Canvas* canvas) override;

 private:
  screenshot::Handle FindHandle(Point point) const;  // kNoHandle: on the text
  Rect GetBounds() const;

  Rect box_;
  std::optional<screenshot::HandleDrag> drag_;
};

}  // namespace ui
