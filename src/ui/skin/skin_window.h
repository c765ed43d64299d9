#pragma once

#include <string>

#include "ui/base/dialog_window.h"
#include "ui/framework/label.h"
#include "ui/skin/skin_manager.h"

namespace ui {

// Lets the user choose the colours of the windows. They change with the next start, for which it asks. UI thread.
class SkinWindow final : public DialogWindow {
 public:
  static constexpr char kName[] = "SkinWindow";

  SkinWindow() : DialogWindow(kName, "skin_window", "skin_window.xml") {}

 private:
  void InitWindow() override;
  void OnClick(const std::string& name) override;
  void PreviewSkin(const std::string& id);
  void AskToApply();
  void Apply(bool restart);

  std::string selected_;
  bool changed_ = false;  // the user has chosen one
};

void ShowSkinWindow();  // there is one at most

}  // namespace ui
