#pragma once

#include <optional>
#include <string>
#include <vector>

#include "ui/base/window_ex.h"
#include "ui/editor/recipients/match_list.h"

namespace ui {

// The proposals below a recipient field. It never has the focus: the field hands it the keys. It lives as long as its
// owner.
class MatchInputWindow final : public WindowEx {
 public:
  static MatchInputWindow* Make(WindowId owner, MatchList::ChooseCallback chosen,
                                std::function<void(const std::string& address)> deleted);  // null: it could not be made

  // `line`: that of the typed text, on the screen.
  void ShowResults(const std::string& typed, const RecipientMatches& matches, const Rect& line);
  void ShowAddresses(const std::string& typed, const std::vector<std::string>& addresses, const Rect& line);
  void Hide() { ShowWindow(false); }
  bool IsShown() const { return platform::IsVisible(GetHandle()); }
  bool OnOwnerKey(const platform::KeyEvent& event);  // true: taken

  std::string GetWindowClassName() const override { return "MatchInputWindow"; }
  std::string GetSkinFolder() const override { return "mail_write_window"; }
  std::string GetSkinFile() const override { return "match_list/match_input_window.xml"; }
  void InitWindow() override;
  bool OnPointer(const platform::PointerEvent& event) override;

 private:
  void ShowBelow(const Rect& line);

  WindowId owner_ = 0;
  MatchList::ChooseCallback chosen_;
  std::optional<MatchList> list_;
};

}  // namespace ui
