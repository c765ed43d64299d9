#pragma once

#include <functional>

#include "ui/base/dialog_window.h"

namespace ui {

// Tells why QQ mail does not take the user's password, and what leads on. UI thread.
class QQErrorWindow final : public DialogWindow {
 public:
  static constexpr char kName[] = "QQErrorWindow";
  using Callback = std::function<void(bool back)>;  // once. true: to the login window, for the authorisation code

  explicit QQErrorWindow(Callback done);

 private:
  void InitWindow() override;
  void OnClick(const std::string& name) override;
  bool OnKey(const platform::KeyEvent& event) override;
  void OnFinalMessage() override;
  void GoBack();

  Callback done_;
};

void ShowQQErrorWindow(WindowId owner, QQErrorWindow::Callback done);  // an open one keeps its callback

}  // namespace ui
