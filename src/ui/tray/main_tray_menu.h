#pragma once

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
