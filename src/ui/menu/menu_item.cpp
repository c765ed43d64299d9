/*
 * Turns a JSON list into menu items, and puts a tick into an item of a menu that already exists.
 * Two tables tie JSON keys to string and bool members; one recursive reader applies them to each
 * object, so a sub-menu is read just like the top level. The tick depends on the box name that
 * MenuRow::Build gives to an item's content.
 */
#include "ui/menu/menu_item.h"

#include "platform/base/log.h"
#include "shared/json.h"
#include "ui/framework/box.h"

namespace ui {
namespace {

using Item = MenuItemAttribute;

// A further text key needs only a line here, since ReadItems walks the whole table. `chosen` has
// no key, so a parsed item has no function of its own.
constexpr std::pair<const char*, std::string Item::*> kTexts[] = {{"menu_name", &Item::menu_name},
                                                                  {"menu_id", &Item::menu_id},
                                                                  {"text_id", &Item::text_id},
                                                                  {"text", &Item::text},
                                                                  {"tooltip_text", &Item::tooltip_text},
                                                                  {"tooltip_textid", &Item::tooltip_textid},
                                                                  {"icon", &Item::icon},
                                                                  {"selected_icon", &Item::selected_icon},
                                                                  {"hotkey_text", &Item::hotkey_text},
                                                                  {"data_id", &Item::data_id}};
constexpr std::pair<const char*, bool Item::*> kFlags[] = {
    {"disabled", &Item::disabled},
    {"separator", &Item::separator},
    {"enable_unfold_item_click", &Item::enable_unfold_item_click},
    {"remind_dot", &Item::remind_dot}};

MenuItems ReadItems(const shared::Json& list) {
  MenuItems items;
  for (const shared::Json& object : list.items()) {
    // Entries that are no objects are skipped: [1, {"text": "A"}] gives one item.
    if (!object.IsObject()) continue;
    // The reference survives the recursion below, which fills a vector of its own.
    MenuItemAttribute& item = items.emplace_back();
    for (const auto& [key, member] : kTexts) object.Get(key, &(item.*member));
    for (const auto& [key, member] : kFlags) object.Get(key, &(item.*member));
    if (const shared::Json* const sub_menu = object.Find("sub_menu")) item.sub_menu = ReadItems(*sub_menu);
  }
  return items;
}

}  // namespace

MenuItems ParseMenuItems(std::string_view json) {
  const shared::Json list = shared::JsonRead(json);
  if (!list.IsArray()) LOG(ERROR) << "Parse menu failed.";
  return ReadItems(list);
}

Control* AddMenuItemCheckMark(Control* menu_item, std::string_view name) {
  auto* const row = dynamic_cast<Box*>(menu_item);
  auto* const box = row ? dynamic_cast<Box*>(row->FindSubControl("menu_item_box")) : nullptr;
  if (!box) return nullptr;
  auto* const mark = new Control;
  mark->SetName(name);
  box->Add(mark);
  // It takes the place that an item's icon has: 5 of margin and 10 of width end at 15, within the
  // 20 by which MenuRow indents the text.
  mark->ApplyAttributeList(R"(float="true" width="10" height="10" valign="center" margin="5,0,0,0" mouse="false")");
  mark->SetBkImage("../menu/item_selected.svg");
  return mark;
}

}  // namespace ui
