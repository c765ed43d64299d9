#pragma once

// A rule names its folder by the display path (qx::GetDisplayPaths); with an id it would do nothing.

#include <functional>
#include <string>

#include "entity/mailbox.h"
#include "ui/framework/label.h"
#include "ui/menu/menu_ex.h"

// How windows let the user choose a folder, or another entry from the menu of a button. UI thread.
namespace ui {

// In the order of the folder tree, without hidden ones. A folder that does not fit is there only when it holds others,
// and is not selectable then.
entity::Mailboxes GetMailboxChoices(int64_t account, const std::function<bool(const entity::Mailbox&)>& fits);
entity::Mailboxes GetRuleTargetMailboxes(int64_t account);  // to which mail rules can move mail

// A button shows what is chosen, and keeps the name of that item as its data. `chosen` is for items without a function
// of their own.
void ShowChoiceMenu(Button* button, const MenuItems& items,
                    MenuEx::ClickCallback chosen = {});  // marks the current one
void SetChosenMailbox(Button* button, const entity::Mailbox& mailbox);

}  // namespace ui
