#pragma once

#include <string>

#include "shared/json.h"

namespace ui {

// Menus in which the user chooses one of his contact groups: the command is the group's id, the menu id "group".
// with_none: "group_sp_id" stands for no group.
std::string BuildContactGroupMenu(bool with_none);    // "": it would be empty
shared::Json BuildJoinGroupMenuItem(bool with_none);  // an item that opens it

}  // namespace ui
