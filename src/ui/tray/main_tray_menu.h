#pragma once

// The tray starts after the first paint. TrayIcon holds the state of the icon, TrayEvents what changes it; the latter
// also locks the client before the machine sleeps, and tells the hub of the clock and of the return from sleep. A panel
// on the session bus draws the menu itself, from MainTrayMenu::GetItemsForPanel; a new item is a line in that file's
// table and one in the skin. A desktop may have no tray, or lose it: hide a window only when TrayIcon::IsVisible, and
// hear OnTrayGone. MainTrayMenu::Quit is the way to end that asks first; it goes on only when every draft was saved.

#include <string>
#include <vector>

#include "platform/window/tray.h"

namespace ui {

class MenuEx;

// The menu of the tray icon. UI thread.
class MainTrayMenu {
 public:
  static MenuEx* Show(bool lock_set, bool locked);                // at the pointer. Null: it cannot be made
  static std::vector<platform::TrayMenuItem> GetItemsForPanel();  // that draws the menu itself
  static void OnMenuItemClick(const std::string& name);
  // Ends the client, after asking about whatever that would interrupt or lose: an import, mails that wait for their
  // time, a template, mails that are being written or sent. A locked client asks for its code before any of these.
  static void Quit();
};

}  // namespace ui
