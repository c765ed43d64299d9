#pragma once

#include "entity/mail.h"
#include "protocol/mime/message_header.h"

namespace mime {

// Marks a mail about a meeting of which the user's server has found that it is not of whom it names as its sender: by
// its Authentication-Results of DMARC, or of what Exchange makes of the same. Each server puts its own in front of what
// has come with the mail, and anybody can have written that: so the name in the first one says which ones count. Where
// the user's server writes none, a stranger's can only speak against his own mail.
void MarkForged(const MessageHeader& header, entity::Mail* mail);

}  // namespace mime
