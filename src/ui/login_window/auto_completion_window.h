#pragma once

#include <functional>
#include <string>
#include <vector>

#include "ui/base/window_ex.h"
#include "ui/framework/list_box.h"

namespace ui {

// The list of whole addresses below the address field. It never has the focus: the login window hands it the keys. It
// lives as long as its owner.
class AutoCompletionWindow final : public WindowEx {
 public:
  using ChooseCallback = std::function<void(const std::string& address)>;

  // Null: it could not be made.
  static AutoCompletionWindow* Make(WindowId owner, ChooseCallback chosen);

  void ShowBelow(const std::vector<std::string>& addresses, const Rect& field);  // on the screen. None: it hides
  void Hide() { ShowWindow(false); }
  bool OnOwnerKey(const platform::KeyEvent& event);  // true: taken

  std::string GetWindowClassName() const override { return "AutoCompletionWindow"; }
  std::string GetSkinFolder() const override { return "login_window"; }
  std::string GetSkinFile() const override { return "auto_completion_window.xml"; }
  void InitWindow() override { list_ = FindControl<ListBox>("auto_completion_list"); }

 private:
  void SetSuggestions(const std::vector<std::string>& addresses);
  void SetHotRow(int index);
  void ChooseRow(int index);

  ListBox* list_ = nullptr;
  int hot_row_ = 0;
  std::vector<std::string> addresses_;
  ChooseCallback chosen_;
};

// The end of the address, which tells more than its beginning, in this width: "...@mail.example.org".
std::string ElideAddress(const std::string& address, int width, const platform::FontPtr& font);

}  // namespace ui
