/*
 * Answers for the mail page, with 0 or an empty mailbox while there is none, and finds the main
 * window by its name.
 */
#include "ui/base/main_window_base.h"

#include "ui/base/windows_manager.h"

namespace ui {

int64_t MainWindowBase::GetCurrentAccountId() const {
  return GetMailPage() ? GetMailPage()->GetCurrentAccountId() : 0;
}

entity::Mailbox MainWindowBase::GetCurrentMailbox() const {
  return GetMailPage() ? GetMailPage()->GetCurrentMailbox() : entity::Mailbox();
}

MainWindowBase* GetMainWindow() {
  return WindowsManager::GetInstance()->FindWindow<MainWindowBase>(MainWindowBase::kName);
}

}  // namespace ui
