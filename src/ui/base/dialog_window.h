#pragma once

#include <string>

#include "ui/base/window_ex.h"

namespace ui {

// A small window of which there is one at most: its id is its name. It hears the clicks of all its controls, and Escape
// closes it.
class DialogWindow : public WindowEx {
 public:
  static bool ActivateOpen(const std::string& name);  // false: none is open

  bool CreateOver(WindowId owner, WindowOptions options = {});  // hidden. False: use it no more

  std::string GetWindowClassName() const override { return GetWindowId(); }
  std::string GetSkinFolder() const override { return skin_folder_; }
  std::string GetSkinFile() const override { return skin_file_; }
  bool OnKey(const platform::KeyEvent& event) override;

 protected:
  DialogWindow(std::string name, std::string skin_folder, std::string skin_file);
  virtual void OnClick(const std::string& name) = 0;
  void FitToContent();  // which has changed: it grows downwards

 private:
  const std::string skin_folder_, skin_file_;
};

}  // namespace ui
