/*
 * Builds menu items from the sorted contact groups; each one passes its group's uid to the
 * caller's callback.
 */
#include "ui/utils/contact_group_menu.h"

#include "model/lookup/contact_order.h"

namespace ui {

MenuItems BuildContactGroupMenu(bool with_none, const GroupChosen& chosen) {
  constexpr char kNone[] = "group_sp_id";
  MenuItems items;
  if (with_none) {
    items.push_back({.menu_name = kNone, .text_id = "STRID_GROUP_NOT", .chosen = [=] { chosen(kNone); }});
  }
  for (const qx::GroupInfoPtr& group : qx::GetSortedGroups()) {
    // Captured by value, since the item is chosen long after the loop variable and the caller's
    // reference may be gone.
    items.push_back({.menu_name = group->uid, .text = group->name, .chosen = [=] { chosen(group->uid); }});
  }
  return items;
}

MenuItemAttribute BuildJoinGroupMenuItem(bool with_none, const GroupChosen& chosen) {
  const MenuItems groups = BuildContactGroupMenu(with_none, chosen);
  return {.menu_name = "group", .text_id = "STRID_GROUP_JOIN_IN", .disabled = groups.empty(), .sub_menu = groups};
}

}  // namespace ui
