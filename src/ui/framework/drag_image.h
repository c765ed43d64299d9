#pragma once

#include "platform/window/window.h"
#include "ui/framework/geometry.h"

namespace ui {

// A picture that follows the pointer while something is dragged inside the program. `platform::DragData` shows its own.
class DragImage : private platform::WindowClient {
 public:
  DragImage() = default;
  ~DragImage() override;
  DragImage(const DragImage&) = delete;

  // `hot_spot`: the place of the picture that is under the pointer. False: there is no picture, or no window for it.
  bool BeginDrag(const platform::ImagePtr& picture, Point hot_spot, Point screen);
  void DragMove(Point screen);
  void EndDrag();
  platform::WindowId GetHandle() const { return handle_; }  // 0: nothing is dragged

 private:
  void OnPaint(platform::Canvas* canvas, const Rect& dirty) override;
  void OnDestroy() override { handle_ = 0; }

  platform::WindowId handle_ = 0;
  platform::ImagePtr picture_;
  Point hot_spot_;
};

}  // namespace ui
