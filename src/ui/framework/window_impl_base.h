#pragma once

#include <string>

#include "ui/framework/window.h"

namespace ui {

// Base of every window that a skin describes: a frame of its own, with caption, sizing borders and caption buttons
// ("closebtn", "minbtn", "maxbtn", "restorebtn"). Made with `new`; deletes itself when its native window is gone or
// could not be made, so nobody else does.
class WindowImplBase : public Window {
 public:
  WindowId Create(const WindowOptions& options) override;  // 0: the object ends by itself, in a task

  std::string GetWindowClassName() const override = 0;
  virtual std::string GetSkinFolder() const = 0;  // below the resource folder
  virtual std::string GetSkinFile() const = 0;
  virtual void InitWindow() {}  // the tree is there: look up controls, attach callbacks
  virtual Control* CreateControl(const std::string& element) { return nullptr; }  // names that the builder leaves

  void ChangeDpi(int dpi, const Rect& rect);  // `rect`: the new place, with the shadow

  platform::HitArea HitTest(Point position) override;
  void OnScale(int dpi, const Rect& proposed) override;

 protected:
  bool OnButtonClick(const EventArgs& args);
  void OnFinalMessage() override;

 private:
  bool BuildTree();
  void ApplySizeLimits();

  bool creating_ = false;
};

}  // namespace ui
