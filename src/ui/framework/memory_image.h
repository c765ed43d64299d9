#pragma once

#include <string_view>

#include "ui/framework/control.h"

namespace ui {

// Shows a picture from a server, in its own size.
class MemoryImage : public Control {
 public:
  void SetImageData(std::string_view data);  // "" or no picture: empty

 protected:
  void PaintBkImage(platform::Canvas* canvas) override;

 private:
  platform::ImagePtr picture_;
};

}  // namespace ui
