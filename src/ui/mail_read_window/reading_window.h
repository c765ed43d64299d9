#pragma once

#include "ui/base/window_ex.h"

namespace ui {

class MailReadView;

// What the windows share that show mails outside the main window: their frame, and the keys for the text. UI thread.
class ReadingWindow : public WindowEx {
 public:
  bool OnKey(const platform::KeyEvent& event) override;
  bool OnShortcut(const platform::KeyEvent& event) override;  // also the keys of the page
  void OnSize(Size size, platform::WindowState state) override;

 protected:
  ReadingWindow() { EnableShadow(); }
  void InitFrame(const Rect& stored);  // in InitWindow. The size at 96 DPI as it was left, or empty

  virtual bool RunShortcut(int shortcut) = 0;  // of the client (ShortcutManager). True: taken; so is the next one
  virtual bool DeleteByKey() = 0;
  virtual bool HasText() const { return true; }  // in which something can be found

  MailReadView* view_ = nullptr;
};

}  // namespace ui
