#pragma once

#include "entity/mail.h"

namespace entity {

// Whether the user's own mail server has found that a mail about a meeting is not of whom it names as its sender: what
// it says changes nothing by itself then. This stands with the part that speaks of the meeting, in MailContent::Form,
// which only says something of texts else. Other mails are never marked.
bool IsForged(const Mail& mail);
void SetForged(bool forged, Mail* mail);

}  // namespace entity
