#pragma once

#include <functional>
#include <string>

#include "ui/base/dialog_window.h"

namespace ui {

class RichEdit;

// Asks for the address of a link. Shown with CreateOver and ShowAsModal.
class HyperlinkWindow final : public DialogWindow {
 public:
  HyperlinkWindow();
  void SetConfirmCallback(std::function<void(const std::string& link)> confirmed) { confirmed_ = std::move(confirmed); }
  void SetLinkText(const std::string& link);  // once it is created

 private:
  void InitWindow() override;
  void OnClick(const std::string& name) override;

  RichEdit* edit_ = nullptr;
  std::function<void(const std::string&)> confirmed_;
};

}  // namespace ui
