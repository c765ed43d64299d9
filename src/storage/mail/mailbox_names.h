#pragma once

#include <map>
#include <string>
#include <string_view>

#include "entity/mailbox.h"

namespace storage {

// Finds the inbox, drafts, sent, deleted items and spam of an IMAP account among mailboxes of type 0, by the names that
// servers and other clients give them, where no mailbox has that type yet; the letter case of ASCII does not count. The
// others become folders of the user, the client's own get theirs.
void AssignSpecialMailboxTypes(entity::Mailboxes* mailboxes);

// Display paths, names joined by "/", of the mailboxes into which users sort mail.
std::map<std::string, std::string> BuildMailboxTree(const entity::Mailboxes& mailboxes);  // id by path
// Path by id.
std::map<std::string, std::string> BuildMailboxTreeFromMap(const std::map<std::string, entity::Mailbox>& mailboxes);

}  // namespace storage
