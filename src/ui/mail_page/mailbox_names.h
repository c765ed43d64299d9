#pragma once

#include <string>

#include "entity/mailbox.h"

namespace ui {

std::string GetMailboxDisplayName(const entity::Mailbox& mailbox);  // a system folder has ours, not the server's

}  // namespace ui
