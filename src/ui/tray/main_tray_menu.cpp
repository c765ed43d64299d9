/*
 * Builds the menu of the tray icon and carries out what is chosen in it. GetItems decides which
 * items are shown; Show applies that to a menu made from the skin, and GetItemsForPanel turns it
 * into a list with a click handler for each item. Both ways lead to OnMenuItemClick, which knows
 * the items by name.
 */
#include "ui/tray/main_tray_menu.h"

#include "engine/lock/app_locker.h"
#include "model/cache/accounts.h"
#include "platform/window/screen.h"
#include "ui/base/main_window_base.h"
#include "ui/base/windows_manager.h"
#include "ui/framework/global_resources.h"
#include "ui/menu/menu_ex.h"
#include "ui/toast/corner_popup.h"

namespace ui {
namespace {

struct Item {
  const char *name, *text_id;  // no text: a line
  bool shown;
};

std::vector<Item> GetItems(bool lock_set, bool locked) {
  // Without an account only quit is left. With one, a locked client offers unlock and quit, and an
  // open one everything but unlock, with lock and fetch_new_mail under conditions of their own.
  const bool has_accounts = cache::GetAccountCount() > 0;
  const bool open = has_accounts && !locked;
  const MainWindowBase* window = GetMainWindow();
  return {
      {"show_main_window", "STRID_TRAY_SHOW_MAIN_WINDOW", open},
      {"fetch_new_mail", "STRID_TRAY_FETCH_NEW_MAIL", open && window && window->GetMailPage()},
      {"lock", "STRID_TRAY_LOCK", open && lock_set},
      {"splitline", nullptr, open},
      {"setting", "STRID_MAIN_TAB_SETTINGS", open},
      {"unlock", "STRID_TRAY_UNLOCK", has_accounts && locked && lock_set},
      {"quit", "STRID_MAIN_QUIT", true},
  };
}

// They lie above everything, also above the menu, which opens where they are.
void ClosePopups() {
  // A copy, so that the loop does not depend on the manager's own list while windows are being
  // destroyed.
  const std::vector<WindowEx*> windows = WindowsManager::GetInstance()->GetWindows();
  for (WindowEx* const window : windows) {
    if (dynamic_cast<CornerPopup*>(window)) window->Destroy();
  }
}

}  // namespace

MenuEx* MainTrayMenu::Show(bool lock_set, bool locked) {
  ClosePopups();
  auto* menu = new MenuEx;
  menu->SetShownWhenLocked(locked);
  if (!menu->Init("tray/main_tray_menu.xml", platform::GetCursorPosition(), MenuEx::kUpward)) return nullptr;
  menu->SetCallback([](const std::string& name, const std::string&) { OnMenuItemClick(name); });
  for (const Item& item : GetItems(lock_set, locked)) {
    if (Control* control = menu->FindControl(item.name)) control->SetVisible(item.shown);
  }
  // Hiding items changes the height of the menu, so its place is worked out after the loop.
  menu->AdjustPosition();
  return menu;
}

std::vector<platform::TrayMenuItem> MainTrayMenu::GetItemsForPanel() {
  const qx::AppLocker* locker = qx::AppLocker::GetInstance();
  std::vector<platform::TrayMenuItem> items;
  for (const Item& item : GetItems(locker->IsEnabled(), locker->IsLocked())) {
    if (!item.shown) continue;
    // A line goes out as an item with empty text. The name is a string literal, so the handler may
    // keep the pointer after the table is gone.
    items.push_back({item.text_id ? GetStringById(item.text_id) : "", [name = item.name] { OnMenuItemClick(name); }});
  }
  return items;
}

void MainTrayMenu::OnMenuItemClick(const std::string& name) {
  qx::AppLocker* locker = qx::AppLocker::GetInstance();
  if (name == "quit") return Quit();
  if (name == "unlock") return locker->ShowUnlockWindow();
  if (name == "lock") return void(locker->Lock());
  MainWindowBase* window = GetMainWindow();
  // The client may have been locked since the items were listed, so the lock is asked again. The
  // three items above work without a main window.
  if (!window || locker->IsLocked()) return;
  if (name == "fetch_new_mail") {
    if (MailTabPage* page = window->GetMailPage()) page->FetchAllAccounts();
    return;
  }
  if (name == "setting") window->ShowAccountSettings(0);
  // Both setting and show_main_window bring the window out; fetching mail has returned before and
  // leaves it where it is.
  window->ShowMainWindow();
}

}  // namespace ui
