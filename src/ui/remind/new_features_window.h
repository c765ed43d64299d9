#pragma once

#include <string>

#include "platform/base/timer.h"
#include "ui/base/dialog_window.h"

namespace ui {

// Tells what is new, once for each version of the features. This version has one page; the buttons that turn to the
// other two are hidden by the skin.
class NewFeaturesWindow final : public DialogWindow {
 public:
  static constexpr char kName[] = "NewFeaturesWindow";
  static constexpr int kFeaturesVersion = 8;

  NewFeaturesWindow() : DialogWindow(kName, "introduce", "new_features_window.xml") {}

 private:
  void InitWindow() override;
  void OnClick(const std::string& name) override;
  void OnShow(bool shown) override;
  void OnFinalMessage() override;
  void ShowPage(int page);
  void ReStartTimer();

  int page_ = 0;
  bool seen_ = false;  // not while it waits behind the lock
  platform::Timer timer_;
};

void ShowNewFeaturesWindow();  // unless the user has seen it

}  // namespace ui
