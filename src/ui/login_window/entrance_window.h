#pragma once

#include <string>

#include "ui/base/dialog_window.h"

namespace ui {

// The first window of a user without accounts. What is chosen takes its place; closing it ends the client.
class EntranceWindow final : public DialogWindow {
 public:
  static constexpr char kName[] = "EntranceWindow";

  EntranceWindow() : DialogWindow(kName, "entrance_window", "entrance_window.xml") {}

 private:
  void InitWindow() override;
  void OnClick(const std::string& name) override;
  bool OnCloseRequest() override;

  void DoAddAccount();
  void DoLoginCloud();
  void ShowImportMenu();
  void OnMenuCallback(const std::string& item);
  void GiveWay();

  bool gives_way_ = false;
};

void ShowEntranceWindow();

}  // namespace ui
