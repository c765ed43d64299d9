#pragma once

#include <string>

#include "setup/installer_window_ex.h"
#include "ui/framework/message_box.h"

namespace ui {

// The message box of setup. Made with `new`, set up, then shown; deletes itself.
class MsgBox final : public InstallerWindowEx, public MessageBox {
 public:
  static constexpr int kNotShown = -1;

  int DoModal(WindowId parent);                              // waits for the result, which may be kNotShown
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

  bool answered_ = false;
  ResultCallback result_callback_;
};

}  // namespace ui
