#pragma once

#include <string>

#include "ui/base/dialog_window.h"

namespace ui {

// Says that a disk is short of room, and leads to where the data can be moved.
class RelocationBox final : public DialogWindow {
 public:
  static constexpr char kName[] = "RelocationBox";
  enum Type { kUsage = 1, kAddAccount = 2 };

  explicit RelocationBox(Type type) : DialogWindow(kName, "relocation", "relocation_box.xml"), type_(type) {}

 private:
  void InitWindow() override;
  void OnClick(const std::string& name) override;

  const Type type_;
};

void ShowRelocationBox(WindowId owner, RelocationBox::Type type);  // there is only one
// Before a window opens that adds an account. False: its disk is too full, and the user has been told.
bool CheckDiskBeforeAddAccount();

}  // namespace ui
