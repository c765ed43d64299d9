/*
 * Reports a failure as a corner popup or as a message box with one OK button. Both carry the same
 * window id, so a second call finds whichever is open and only activates it, without its new text.
 */
#include "ui/toast/error_tips.h"

#include "ui/base/windows_manager.h"
#include "ui/msgbox/msg_box.h"
#include "ui/toast/message_notification_window.h"

namespace ui {

void ShowErrorTips(bool in_corner, const std::string& text_id) {
  constexpr char kId[] = "MAINWINDOW_ERROR_TIPS_WINDOW";
  if (WindowEx* open = WindowsManager::GetInstance()->FindWindow<WindowEx>(kId)) return open->ActivateWindow();
  if (in_corner) {
    ShowMessageNotificationWindow(kId, text_id);
    return;
  }
  auto* const box = new MsgBox;
  box->SetWindowId(kId);
  box->SetTitleById("STRID_TIPS");
  box->SetSubjectById(text_id);
  box->SetButtonTexts("STRID_OK", "", "");
  box->CloseOnAccountRemoved();
  box->Show();
}

}  // namespace ui
