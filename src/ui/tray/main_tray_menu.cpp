#include "ui/tray/main_tray_menu.h"

#include "platform/window/screen.h"
#include "quorvane/cache/accounts.h"
#include "quorvane/lock/app_locker.h"
#include "ui/main_window/main_window.h"
#include "ui/menu/menu_ex.h"

namespace ui {

MenuEx* MainTrayMenu::Show(bool lock_set, bool locked) {
  auto* menu = new MenuEx;
  menu->SetShownWhenLocked(locked);
  if (!menu->Init("tray/main_tray_menu.xml", platform::GetCursorPosition(), MenuEx::kUpward)) return nullptr;
  menu->SetCallback([](const std::string& name, const std::string&) { OnMenuItemClick(name); });

  const bool has_accounts = cache::GetAccountCount() > 0;
  const bool open = has_accounts && !locked;
  const MainWindow* window = GetMainWindow();
  const std::pair<const char*, bool> items[] = {
      {"show_main_window", open}, {"fetch_new_mail", open && window && window->GetMailPage()},
      {"lock", open && lock_set}, {"splitline", open},
      {"setting", open},          {"unlock", has_accounts && locked && lock_set},
  };
  for (const auto& [name, shown] : items) {
    if (Control* item = menu->FindControl(name)) item->SetVisible(shown);
  }
  menu->AdjustPosition();
  return menu;
}

void MainTrayMenu::OnMenuItemClick(const std::string& name) {
  qx::AppLocker* locker = qx::AppLocker::GetInstance();
  if (name == "quit") return Quit();
  if (name == "unlock") return locker->ShowUnlockWindow();
  if (name == "lock") return void(locker->Lock());
  MainWindow* window = GetMainWindow();
  if (!window || locker->IsLocked()) return;
  if (name == "fetch_new_mail") {
    if (MailTabPage* page = window->GetMailPage()) page->FetchAllAccounts();
    return;
  }
  if (name == "setting") window->ShowAccountSettings(0);
  window->ShowMainWindow();
}

}  // namespace ui
