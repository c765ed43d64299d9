#pragma once

#include <array>
#include <functional>
#include <optional>
#include <string>
#include <string_view>

#include "platform/window/events.h"

namespace ui {

class Control;
class Window;

// What the message boxes of the client and of setup have in common: what they say, and which click or key answers.
// Their windows differ, so each derives from its own one and from this.
class MessageBox {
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

 protected:
  ~MessageBox() = default;

  // By the names that the controls have in both skins.
  void ShowContent(Window* window, int subject_width, int subject_width_beside_icon) const;
  // None: that answers nothing.
  static std::optional<int> GetAnswer(const std::string& clicked);
  static std::optional<int> GetAnswer(const platform::KeyEvent& event, const Control* focus);

 private:
  std::string title_, subject_;
  std::array<std::string, 3> button_ids_;
  int icon_type_ = kIconNormal;
};

}  // namespace ui
