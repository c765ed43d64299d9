#pragma once

#include <string>

#include "ui/base/dialog_window.h"

namespace ui {

// Gives the address for feedback to whoever has no account to write from.
class FeedbackRemindWindow final : public DialogWindow {
 public:
  static constexpr char kName[] = "FeedbackRemindWindow";

  FeedbackRemindWindow();

 private:
  void InitWindow() override;
  void OnClick(const std::string& name) override;
};

void ShowFeedbackRemindWindow(WindowId owner);

}  // namespace ui
