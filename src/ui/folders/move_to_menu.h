#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <set>
#include <string>

#include "entity/mailbox.h"
#include "platform/window/events.h"
#include "ui/menu/menu_item.h"

// Where mails can be moved to, and what else menus and windows ask about folders. UI thread.
namespace ui {

// In the order of the folder tree. One that is not selectable only holds others.
entity::Mailboxes GetMoveTargetMailboxes(int64_t account);
// The folders as a menu, nested as in the tree. An item has the folder's id as its name and `menu_id` as its id ("":
// the folder's, too).
MenuItems BuildMoveToMenu(const entity::Mailboxes& mailboxes, const std::string& menu_id, bool plain_texts);
// present: where the mails lie, which gets a tick; "": in several. A new folder is offered, too.
void AddMoveToMenuItem(const entity::Mailboxes& targets, MenuItems* items, const std::string& present);
// For the callback of a menu with that item: who chooses the new folder makes it first, and then moves there.
using MenuCallback = std::function<void(const std::string& command, const std::string& menu_id)>;
MenuCallback MakeNewFolderFirst(MenuCallback callback);
// Files with mails that are dropped on a folder, or on its list. False: there are none, or they cannot go there.
bool CanDropMailFiles(const entity::Mailbox& mailbox, const platform::DragEvent& event);
bool DropMailFiles(const entity::Mailbox& mailbox, const platform::DragEvent& event);
bool HasChildMailbox(const entity::Mailboxes& mailboxes, const std::string& mailbox);

bool IsGmailAccount(int64_t account);
bool HasSpamMailbox(int64_t account);
enum SpamCommand : int { kNoSpamCommand = 0, kMarkAsSpam, kMarkAsNotSpam };
SpamCommand GetSpamCommandState(const entity::Mailbox& mailbox);
bool IsMailboxUsedByFilterRule(const entity::Mailbox& mailbox);  // a rule moves mail there
// Selectable ones, by account.
std::map<int64_t, std::set<std::string>> SelectMailboxesByTypeOfAllAccounts(const std::set<int>& types);

}  // namespace ui
