#pragma once

#include <array>
#include <functional>
#include <string>
#include <string_view>

#include "ui/base/window_ex.h"

namespace ui {

// The client's message box. Made with `new`, set up, then shown; it never blocks, and deletes itself. The callbacks
// come in a task. A box that the desktop or the removal of its account closes calls none.
class MsgBox : public WindowEx {
 public:
  enum Result { kClosed = 0, kYes = 1, kNo = 2, kCancel = 3 };  // kClosed: the cross, or Escape
  enum IconType { kIconNone = 0, kIconNormal = 1, kIconCorrect = 2, kIconWrong = 3, kIconWarning = 4 };
  using ResultCallback = std::function<void(int result)>;

  void SetTitle(std::string text) { title_ = std::move(text); }
  void SetTitleById(std::string_view id);
  void SetSubject(std::string text) { subject_ = std::move(text); }
  void SetSubjectById(std::string_view id);
  void SetButtonTexts(std::string yes_id, std::string no_id, std::string cancel_id);  // "": no such button
  void SetIconType(int type) { icon_type_ = type; }
  void SetTextLink(std::string_view id, std::string text, std::function<void()> clicked);  // the box stays open
  // Also when it is shown. `checked` comes before the result, and only with true.
  void SetCheckBox(std::string_view id, std::string text, std::function<void(bool)> checked);
  void CloseOnAccountRemoved();  // the first account

  void ShowModal(WindowId parent, ResultCallback callback = {});  // which is disabled meanwhile
  void Show(ResultCallback callback = {});
  void ShowAbove(WindowId owner, platform::Show how, ResultCallback callback);  // which stays enabled

  std::string GetWindowClassName() const override { return "MsgBox"; }
  std::string GetSkinFolder() const override { return "msgbox"; }
  std::string GetSkinFile() const override { return "msgbox.xml"; }
  void InitWindow() override;
  bool OnKey(const platform::KeyEvent& event) override;

 protected:
  virtual bool OnClick(const EventArgs& args);  // of everything in the box
  void ActClick(int result);                    // reports and closes

 private:
  void ShowSubject();
  void ShowOptions();
  void FitToContent();

  std::string title_, subject_, link_text_, check_text_;
  std::array<std::string, 3> button_ids_;
  int icon_type_ = kIconNormal;
  bool answered_ = false;
  ResultCallback result_callback_;
  std::function<void(bool)> check_callback_;
  std::function<void()> link_callback_;
};

}  // namespace ui
