#pragma once

#include <string>
#include <vector>

#include "entity/mailbox.h"

namespace qx {

// Puts mail files of the user's into a folder, one after the other: on the server for IMAP, where the next listing
// finds them, else here. At the end notify::MailImportNotification tells of it. What cannot be read is left out. UI
// thread.
void ImportMailFiles(const entity::Mailbox& mailbox, const std::vector<std::string>& paths);

}  // namespace qx
