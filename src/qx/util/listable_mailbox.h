#pragma once

#include "entity/mailbox.h"

namespace qx {

// The folder exists on the account's server, which can list, search and synchronise it.
bool IsListableRemoteMailbox(const entity::Mailbox& mailbox);

}  // namespace qx
