#pragma once

#include <map>
#include <string>

#include "entity/mailbox.h"

namespace ui {

using FolderPositions = std::map<std::string, int>;  // by mailbox, from 1

// The folders of an account as the tree shows them: the hidden ones and those that hold nothing are left out, and each
// has as its parent a folder that is there, or none. They are in the user's order; what that does not know stands
// behind its kind.
entity::Mailboxes ArrangeFolders(entity::Mailboxes mailboxes, const FolderPositions& saved, bool gmail);

}  // namespace ui
