#pragma once

#include <string_view>

// What the type of a folder (entity::Mailbox::Type) means to those who show and list it.
namespace qx {

std::string_view GetMailboxTypeTextId(int type);  // "": the folder shows its own name
int GetMailboxTypePosition(int type);             // in menus and the folder tree, from 0; -1: after those that have one

}  // namespace qx
