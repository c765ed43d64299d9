#include "ui/utils/contact_group_menu.h"

#include <algorithm>

#include "model/cache/cache_manager.h"
#include "model/cache/contacts_cache.h"
#include "model/lookup/contact_util.h"
#include "ui/menu/menu_item.h"

namespace ui {

std::string BuildContactGroupMenu(bool with_none) {
  shared::Json items = shared::Json::MakeArray();
  if (with_none) {
    items.Add(BuildMenuItem({.menu_name = "group_sp_id", .menu_id = "group", .text_id = "STRID_GROUP_NOT"}));
  }
  qx::GroupInfos groups = cache::GetContactsCache()->GetAllGroups();
  std::ranges::stable_sort(groups, [](const auto& a, const auto& b) { return qx::CompareNames(a->name, b->name); });
  for (const qx::GroupInfoPtr& group : groups) {
    items.Add(BuildMenuItem({.menu_name = group->uid, .menu_id = "group", .text = group->name}));
  }
  return items.items().empty() ? "" : shared::JsonWrite(items);
}

shared::Json BuildJoinGroupMenuItem(bool with_none) {
  const std::string groups = BuildContactGroupMenu(with_none);
  return BuildMenuItem({.menu_name = "group",
                        .menu_id = "group",
                        .text_id = "STRID_GROUP_JOIN_IN",
                        .disabled = groups.empty(),
                        .sub_menu = groups});
}

}  // namespace ui
