#pragma once

#include <functional>
#include <string>
#include <string_view>
#include <vector>

namespace ui {

class Control;

// One item of a menu that is built in code.
struct MenuItemAttribute {
  std::string menu_name, menu_id;  // name and data id of its control
  std::string text_id, text;       // the id counts first, also for the tooltip
  std::string tooltip_text, tooltip_textid;
  bool disabled = false, separator = false;
  bool enable_unfold_item_click = false;  // can be chosen although it has a sub-menu
  bool remind_dot = false;
  std::string icon, selected_icon;
  std::vector<MenuItemAttribute> sub_menu;
  std::string hotkey_text;  // only shown
  std::string data_id;      // of the box in the item
  // What it does. Without it the menu's callback hears its name and id.
  std::function<void()> chosen;
};
using MenuItems = std::vector<MenuItemAttribute>;

// Web pages ask for menus in JSON: a list of objects with keys like the members. No items when it is no list.
MenuItems ParseMenuItems(std::string_view json);

// Puts the tick of a chosen entry before the text of an open menu's item. Null: it is no such item.
Control* AddMenuItemCheckMark(Control* menu_item, std::string_view name);

}  // namespace ui
