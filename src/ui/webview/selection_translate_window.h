#pragma once

#include <string>

#include "platform/base/time.h"
#include "protocol/services/veskel_translate.h"
#include "ui/base/dialog_window.h"
#include "ui/framework/rich_edit.h"

namespace ui {

// The translation of what was selected in a mail, beside it. It goes when it loses the focus. UI thread.
class SelectionTranslateWindow final : public DialogWindow {
 public:
  static void ShowWindowAndTrans(platform::WindowId owner, Point screen, const std::string& text);
  ~SelectionTranslateWindow() override;

  void OnFocus(bool focused) override;

 private:
  SelectionTranslateWindow();
  void InitWindow() override;
  void OnClick(const std::string& name) override;
  void Translate(const std::string& text);
  void ShowResult(const std::string& text);
  void ShowError(const shared::Error& error);
  void Place(Point screen);  // its size follows from its content
  void ShowTextMenu(Point screen);

  RichEdit* text_ = nullptr;
  protocol::VeskelTranslate client_;
  int64_t start_time_ = 0;  // seconds; 0: nothing is awaited
  bool menu_open_ = false;
};

}  // namespace ui
