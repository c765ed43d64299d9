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

  void SetMaximizedRect(const Rect& rect) { maximized_rect_ = rect; }  // in the work area; {}: all of it
  void ChangeDpi(int dpi, const Rect& rect);

  platform::HitArea HitTest(Point position) override;
  void OnSize(Size size, platform::WindowState state) override;

 protected:
  bool OnButtonClick(const EventArgs& args);
  void OnFinalMessage() override;

 private:
  bool BuildTree();
  void ApplyInitSize();

  Rect maximized_rect_;
};

}  // namespace ui
