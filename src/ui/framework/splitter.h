#pragma once

#include <functional>

#include "ui/framework/control.h"

namespace ui {

// Lies between two columns of a page. While it is dragged it says how far it would have to go to stay under the
// pointer, and the page gives the columns their widths. Both callbacks may destroy it.
class Splitter : public Control {
 public:
  Splitter();
  void SetMoveCallback(std::function<void(int way)> callback) {
    moved_ = std::move(callback);
  }  // pixels; -: to the left
  void SetDragCallback(std::function<void(bool dragged)> callback) { dragged_ = std::move(callback); }  // always ends

  bool DragsWindow() const override { return false; }
  void HandleMessage(const EventArgs& args) override;
  bool ButtonDown(const EventArgs& args) override;
  bool ButtonUp(const EventArgs& args) override;
  void CancelPress() override;

 private:
  void TellDrag(bool dragged);

  std::function<void(int)> moved_;
  std::function<void(bool)> dragged_;
  int grip_ = 0;  // where it was pressed, from its left edge
};

}  // namespace ui
