#pragma once

#include <functional>
#include <string>
#include <vector>

#include "platform/window/image.h"

namespace platform {

struct TrayMenuItem {
  std::string text;  // "": a line
  std::function<void()> chosen;
};

struct TrayClient {
  std::function<void()> click, double_click, right_click;  // a double click begins with a click
  std::function<void()> tray_gone;  // after HasTray said yes: the panel has ended, and has not come back at once
  // For panels on the session bus. They draw the menu themselves, and some show no icon that has none.
  std::function<std::vector<TrayMenuItem>()> menu;
};
bool HasTray();  // may change while we run
void SetTrayIcon(const ImagePtr& icon, const std::string& tooltip, const TrayClient& client);
void RemoveTrayIcon();
bool ShowTrayMessage(const std::string& title, const std::string& text, int ms);  // false: there is no icon or no tray

}  // namespace platform
