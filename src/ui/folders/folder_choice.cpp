#include "ui/folders/folder_choice.h"

#include "engine/rules/filter_manager.h"
#include "platform/window/screen.h"
#include "ui/folders/move_to_menu.h"
#include "ui/framework/window.h"
#include "ui/menu/menu_item.h"
#include "ui/utils/cache_util.h"
#include "ui/utils/mailbox_names.h"

namespace ui {

entity::Mailboxes GetMailboxChoices(int64_t account, const std::function<bool(const entity::Mailbox&)>& fits) {
  const entity::Mailboxes all = GetSortedMailboxes(account);
  entity::Mailboxes choices;
  for (entity::Mailbox mailbox : all) {
    if (mailbox.SyncState == entity::kHidden || mailbox.Type <= entity::kLocalDrafts) continue;
    if (!mailbox.Selectable || !fits(mailbox)) {
      if (!HasChildMailbox(all, mailbox.Id)) continue;
      mailbox.Selectable = false;
    }
    choices.push_back(std::move(mailbox));
  }
  return choices;
}

entity::Mailboxes GetRuleTargetMailboxes(int64_t account) {
  const std::map<std::string, std::string> paths = qx::GetDisplayPaths(GetSortedMailboxes(account));
  return GetMailboxChoices(account, [&](const entity::Mailbox& mailbox) {
    return paths.contains(mailbox.Id) &&
           (mailbox.SyncState == entity::kMadeHere || mailbox.SyncState == entity::kOnServer);
  });
}

void ShowChoiceMenu(Button* button, const MenuItems& items, MenuEx::ClickCallback chosen) {
  if (items.empty()) return;
  const Rect place = button->GetPosWithScrollOffset();
  const Point below{place.left, place.bottom + button->GetWindow()->ScaleInt(2)};
  auto* const menu = new MenuEx;
  if (!menu->Show(items, platform::ToScreen(button->GetWindow()->GetHandle(), below))) return;
  menu->SetCallback(std::move(chosen));
  menu->SetShowCallback([current = button->GetDataID()](MenuEx* shown) {
    if (Control* item = current.empty() ? nullptr : shown->FindControl(current)) AddMenuItemCheckMark(item, "current");
  });
  menu->AdjustPosition();
}

void SetChosenMailbox(Button* button, const entity::Mailbox& mailbox) {
  button->SetText(GetMailboxDisplayName(mailbox));
  button->SetDataID(mailbox.Id);
}

}  // namespace ui
