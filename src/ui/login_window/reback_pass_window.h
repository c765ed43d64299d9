#pragma once

#include <string>

#include "ui/base/dialog_window.h"

namespace ui {

// Leads to the pages on which a forgotten password of the maker's own mail is renewed.
class RebackPassWindow final : public DialogWindow {
 public:
  static constexpr char kName[] = "RebackPassWindow";

  RebackPassWindow() : DialogWindow(kName, "login_window", "reback_pass_window.xml") {}

 private:
  void InitWindow() override;
  void OnClick(const std::string& name) override;
};

bool HasRebackPassPages();  // the settings name some
void ShowRebackPassWindow(WindowId owner);

}  // namespace ui
