#pragma once

#include <functional>
#include <string>

#include "ui/menu/menu_ex.h"

namespace ui {

// A menu that a page asked for, at the pointer. Answers once, in a task: the id of the chosen item, "" when it closes
// without one.
class JsCallMenu final : public MenuEx {
 public:
  using AnswerCallback = std::function<void(const std::string& id)>;

  explicit JsCallMenu(AnswerCallback answer) : answer_(std::move(answer)) {}
  ~JsCallMenu() override { Answer(""); }
  void Show(const std::string& items);  // JSON, see ParseMenuItems

 private:
  void Answer(const std::string& id);

  AnswerCallback answer_;
};

}  // namespace ui
