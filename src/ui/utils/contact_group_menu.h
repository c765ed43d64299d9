#pragma once

#include <functional>
#include <string>

#include "ui/menu/menu_item.h"

namespace ui {

// Menus in which the user chooses one of his contact groups. with_none: "group_sp_id" stands for no group.
using GroupChosen = std::function<void(const std::string& uid)>;
MenuItems BuildContactGroupMenu(bool with_none, const GroupChosen& chosen);
MenuItemAttribute BuildJoinGroupMenuItem(bool with_none, const GroupChosen& chosen);  // an item that opens it

}  // namespace ui
