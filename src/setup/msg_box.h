#pragma once

#include <array>
#include <functional>
#include <string>
#include <string_view>

#include "setup/installer_window_ex.h"

namespace ui {

// The message box of setup. Made with `new`, set up, then shown; deletes itself.
class MsgBox final : public InstallerWindowEx {
 public:
  enum Result { kNotShown = -1, kClosed = 0, kYes = 1, kNo = 2, kCancel = 3 };  // kClosed: the cross, or Escape
  enum IconType { kIconNone = 0, kIconNormal = 1, kIconCorrect = 2, kIconWrong = 3, kIconWarning = 4 };
  using ResultCallback = std::function<void(int result)>;

  void SetTitleById(std::string_view id);
  void SetSubjectById(std::string_view id);
  void SetButtonTexts(std::string yes_id, std::string no_id, std::string cancel_id);  // "": no such button
  void SetIconType(int type) { icon_type_ = type; }

  int DoModal(WindowId parent);                              // waits for the result
  void ShowModal(WindowId parent, ResultCallback callback);  // the parent is disabled meanwhile

  std::string GetWindowClassName() const override { return "MsgBox"; }
  std::string GetSkinFolder() const override { return "msgbox"; }
  std::string GetSkinFile() const override { return "msgbox.xml"; }
  void InitWindow() override;
  bool OnKey(const platform::KeyEvent& event) override;
  void OnClose() override;

 private:
  bool OnClick(const EventArgs& args);
  void ActClick(int result);

  std::string title_, subject_;
  std::array<std::string, 3> button_ids_;
  int icon_type_ = kIconNormal;
  bool answered_ = false;
  ResultCallback result_callback_;
};

}  // namespace ui
