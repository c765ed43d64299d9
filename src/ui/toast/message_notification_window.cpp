/*
 * Opens a popup that shows one text and then goes by itself. ShowMessageNotificationWindow returns
 * the window already open under the id or creates one, whose SetContent builds the row from its
 * skin, sets the text, shows the window and starts the stay.
 */
#include "ui/toast/message_notification_window.h"

#include "ui/base/windows_manager.h"
#include "ui/framework/global_resources.h"
#include "ui/framework/rich_edit.h"
#include "ui/framework/window_builder.h"

namespace ui {

void MessageNotificationWindow::SetContent(const std::string& text_id) {
  constexpr int64_t kStayMs = 3000;
  Box* const content = FindControl<Box>("content");
  auto* const message = new HBox;
  // A second call replaces the earlier row instead of adding one below it.
  content->RemoveAll();
  content->Add(message);
  BuildBoxFromXmlCached(message, "mail_notification_window/net_broken.xml");
  FindControl<RichEdit>("re_error")->SetText(GetStringById(text_id));
  ShowAtCorner();
  StartCheckMouse(kStayMs);
}

MessageNotificationWindow* ShowMessageNotificationWindow(const std::string& window_id, const std::string& text_id) {
  if (auto* const open = WindowsManager::GetInstance()->FindWindow<MessageNotificationWindow>(window_id)) return open;
  auto* const window = new MessageNotificationWindow;
  window->SetWindowId(window_id);
  if (!window->CreatePopup()) return nullptr;
  window->SetContent(text_id);
  return window;
}

}  // namespace ui
