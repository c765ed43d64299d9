/*
 * Opens a page's menu from its items and turns the choice into a posted call of the page's
 * callback.
 */
#include "ui/webview/js_call_menu.h"

#include <utility>

#include "platform/base/task_runner.h"
#include "platform/window/screen.h"

namespace ui {

void JsCallMenu::Show(const std::string& items) {
  if (!MenuEx::Show(ParseMenuItems(items), platform::GetCursorPosition())) return;
  SetCallback([this](const std::string&, const std::string& id) { Answer(id); });
  AdjustPosition();
}

void JsCallMenu::Answer(const std::string& id) {
  if (!answer_) return;
  const auto runner = platform::TaskRunner::Current();  // null: the client has ended
  // The exchange empties answer_, so the destructor's Answer("") does nothing after a choice. The
  // task owns the callback and can outlive the menu.
  if (runner) runner->Post([answer = std::exchange(answer_, {}), id] { answer(id); });
}

}  // namespace ui
