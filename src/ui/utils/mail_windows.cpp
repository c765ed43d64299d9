/*
 * Opens windows that exist once for each class and id. ShowWindowOnce searches the open windows
 * first and builds a new one only when none matches. ShowMailTranslationWindow calls it with an id
 * made of account and mail, so asking twice for a mail brings the same window to the front.
 */
#include "ui/utils/mail_windows.h"

#include "entity/mail_meta.h"
#include "ui/base/window_hooks.h"
#include "ui/base/window_size_config.h"
#include "ui/base/window_util.h"
#include "ui/base/windows_manager.h"
#include "ui/utils/mail_window_util.h"

namespace ui {

WindowEx* ShowWindowOnce(const std::string& class_name, const std::string& id, bool maximized,
                         const std::function<WindowEx*()>& make) {
  const WindowsManager* const manager = WindowsManager::GetInstance();
  for (WindowEx* open : manager->GetWindowsByName(class_name)) {
    if (open->GetWindowId() != id) continue;
    // `maximized` is for new windows; one that is open keeps its size.
    open->ActivateWindow();
    return open;
  }
  // `make` must not give null. The id set below is what later searches go by.
  WindowEx* const window = make();
  const WindowEx* const main = manager->FindWindow<WindowEx>("MainWindow");
  window->SetWindowId(id);
  if (!window->Create({.rect = CalcPopupAnchor(main ? main->GetHandle() : 0)})) return nullptr;
  window->CenterWindowOnMonitor(main);
  PlaceBesideOthers(window);
  window->ShowWindow(true, maximized ? platform::Show::kMaximized : platform::Show::kNormal);
  return window;
}

WindowEx* ShowMailTranslationWindow(const entity::MailMetaPtr& mail, bool external) {
  const auto& make = GetWindowHooks().make_mail_translation_window;
  if (!mail || !make) return nullptr;
  return ShowWindowOnce("MailTranslationWindow", FormatMailWindowId(*mail),
                        GetWindowSizeConfig().MailReadWindowMaximize, [&] { return make(mail, external); });
}

}  // namespace ui
