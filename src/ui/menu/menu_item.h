#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "shared/json.h"

namespace ui {

class Control;

// One item of a menu that is built in code. Members are named as their keys in JSON.
struct MenuItemAttribute {
  std::string menu_name, menu_id;  // what a click reports
  std::string text_id, text;       // the id counts first, also for the tooltip
  std::string tooltip_text, tooltip_textid;
  bool disabled = false, separator = false;
  bool enable_unfold_item_click = false;  // can be chosen although it has a sub-menu
  bool remind_dot = false;
  std::string icon, selected_icon;
  std::string sub_menu;     // JSON: a list of items
  std::string hotkey_text;  // only shown
  std::string data_id;      // of the box in the item
};

shared::Json BuildMenuItem(const MenuItemAttribute& item);
std::vector<MenuItemAttribute> ParseMenuItems(std::string_view json);  // none when it is no list

// Puts the tick of a chosen entry before the text of an open menu's item. Null: it is no such item.
Control* AddMenuItemCheckMark(Control* menu_item, std::string_view name);

}  // namespace ui
