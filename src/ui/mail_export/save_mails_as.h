#pragma once

#include "entity/mail_meta.h"
#include "platform/window/events.h"

namespace ui {

// Asks for a file, or for a folder when there are several mails, and has them saved there. Waits for the answer: the
// caller may be gone afterwards.
void SaveMailsAs(const entity::MailMetas& mails, platform::WindowId owner);

}  // namespace ui
