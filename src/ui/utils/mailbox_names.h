#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "entity/mailbox.h"

namespace ui {

std::string GetMailboxTypeText(int type);                           // "": it has no text of ours
std::string GetMailboxDisplayName(const entity::Mailbox& mailbox);  // a system folder has ours, not the server's

// Of a name for a folder. True: it has characters that it must not have; each is given once.
bool CheckFolderNameChars(std::string_view name, std::string* invalid);
// True: the name is taken, by a folder beside it (by_sibling) or by one of the system.
bool CheckFolderNameExists(int64_t account, const std::string& parent, std::string_view name, bool* by_sibling,
                           bool ignore_case);

}  // namespace ui
