#pragma once

#include <functional>
#include <string>
#include <string_view>

#include "entity/mail_meta.h"
#include "ui/menu/menu_item.h"

// Reading a mail in another charset than the one that it names. UI thread.
namespace ui {

// The items of the sub-menu "select_encoding"; the mail's present choice has a tick.
MenuItems BuildEncodingMenu(const entity::MailMeta& mail);
// False: it is no such item. `done` runs when the choice is stored; the text has to be loaded anew then.
bool ProcessEncodingMenuClick(std::string_view item, const entity::MailMetaPtr& mail,
                              std::function<void(const entity::MailMetaPtr& mail)> done);

}  // namespace ui
