#pragma once

#include "entity/mail_address.h"
#include "storage/mail/server_ids.h"

namespace qx {

storage::ServerPlace FindServerPlace(const entity::MailKey& mail);  // QX_DB. Without an id: it cannot be read
// The server has the mail, and the next listing tells its id.
bool WaitsForRemoteId(const storage::ServerPlace& place);

}  // namespace qx
