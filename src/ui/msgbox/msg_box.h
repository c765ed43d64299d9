#pragma once

#include <functional>
#include <string>
#include <string_view>

#include "ui/base/window_ex.h"
#include "ui/framework/message_box.h"

namespace ui {

// The client's message box. Made with `new`, set up, then shown; it never blocks, and deletes itself. The callbacks
// come in a task. A box that the desktop or the removal of its account closes calls none.
class MsgBox : public WindowEx, public MessageBox {
 public:
  void SetTextLink(std::string_view id, std::string text, std::function<void()> clicked);  // the box stays open
  // Also when it is shown. `checked` comes before the result, and only with true.
  void SetCheckBox(std::string_view id, std::string text, std::function<void(bool)> checked);
  void CloseOnAccountRemoved();  // the first account

  void ShowModal(WindowId parent, ResultCallback callback = {});                          // which is disabled meanwhile
  void ShowAbove(WindowId owner, platform::Show how, ResultCallback callback);            // which stays enabled
  void Show(ResultCallback callback = {}, platform::Show how = platform::Show::kNormal);  // above the main window

  std::string GetWindowClassName() const override { return "MsgBox"; }
  std::string GetSkinFolder() const override { return "msgbox"; }
  std::string GetSkinFile() const override { return "msgbox.xml"; }
  void InitWindow() override;
  bool OnKey(const platform::KeyEvent& event) override;

 protected:
  virtual bool OnClick(const EventArgs& args);  // of everything in the box
  void ActClick(int result);                    // reports and closes

 private:
  void ShowOptions();
  void FitToContent();

  std::string link_text_, check_text_;
  bool answered_ = false;
  ResultCallback result_callback_;
  std::function<void(bool)> check_callback_;
  std::function<void()> link_callback_;
};

}  // namespace ui
