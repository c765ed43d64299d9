#pragma once

#include <vector>

#include "ui/framework/window.h"

namespace ui {

// The pages that show the client to a user who comes from the earlier product. They take the place of all else in the
// main window but the tips at its bottom, which tell how far his mails have come; a click leads to the next.
class ClientGuide {
 public:
  explicit ClientGuide(Window* window);

  bool IsShown() const { return box_->IsVisible(); }
  void Start();
  void ShowNextPage();  // after the last one it closes
  void Close();

 private:
  void SetShown(bool shown);

  Control* const box_;
  std::vector<Control*> pages_, others_;
};

}  // namespace ui
