#pragma once

#include "entity/mail.h"
#include "protocol/mime/message_header.h"

namespace mime {

// Marks a mail about a meeting of which the user's server has found that it is not of whom it names as its sender: by
// its Authentication-Results of DMARC, or of what Exchange makes of the same. Each server puts its own in front of what
// has come with the mail, and anybody can have written that: so the first one that judges the sender counts, whatever
// name stands in it (some services give each check its own). Where the user's server judges none, a stranger's can only
// speak against his own mail.
void MarkForged(const MessageHeader& header, entity::Mail* mail);

}  // namespace mime
