#include "ui/utils/mail_windows.h"

#include "entity/mail_meta.h"
#include "platform/base/log.h"
#include "ui/base/window_hooks.h"
#include "ui/base/windows_manager.h"
#include "ui/main_window/window_size_config.h"
#include "ui/utils/mail_window_util.h"
#include "ui/utils/window_util.h"

namespace ui {
namespace {

template <class Factory, class... Args>
WindowEx* ShowOnce(std::string_view name, const Factory& make, const entity::MailMetaPtr& mail, Args... args) {
  if (!mail) return nullptr;
  const WindowsManager* const manager = WindowsManager::GetInstance();
  const std::string id = FormatAccountMailId(mail->account_id, mail->LocalId);
  for (WindowEx* open : manager->GetWindowsByName(name)) {
    if (open->GetWindowId() != id) continue;
    open->ActivateWindow();
    return open;
  }
  WindowEx* const window = make ? make(mail, args...) : nullptr;
  if (!window) {
    LOG(ERROR) << "There is no " << name;
    return nullptr;
  }
  const WindowEx* const main = manager->FindWindow<WindowEx>("MainWindow");
  window->SetWindowId(id);
  if (!window->Create({.rect = CalcPopupAnchor(main ? main->GetHandle() : 0)})) return nullptr;
  window->CenterWindowOnMonitor(main);
  const bool maximized = GetWindowSizeConfig().MailReadWindowMaximize;
  window->ShowWindow(true, maximized ? platform::Show::kMaximized : platform::Show::kNormal);
  return window;
}

}  // namespace

WindowEx* ShowMailReadWindow(const entity::MailMetaPtr& mail, bool reload_conversation, bool external) {
  return ShowOnce("MailReadWindow", GetWindowHooks().make_mail_read_window, mail, reload_conversation, external);
}

WindowEx* ShowMailTranslationWindow(const entity::MailMetaPtr& mail, bool external) {
  return ShowOnce("MailTranslationWindow", GetWindowHooks().make_mail_translation_window, mail, external);
}

}  // namespace ui
