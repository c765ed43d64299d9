#pragma once

#include <string>
#include <vector>

#include "ui/framework/label.h"

namespace ui {

// The groups of a contact, each in its chip. Those that find no room are counted behind the others; the tip names all.
class GroupChips final : public Button {
 public:
  void SetNames(std::vector<std::string> names);  // none: the button says its text

 protected:
  void PaintText(platform::Canvas* canvas) override;

 private:
  std::vector<std::string> names_;
};

}  // namespace ui
