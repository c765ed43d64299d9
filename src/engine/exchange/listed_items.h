#pragma once

#include <memory>
#include <string>

#include "entity/mail.h"
#include "protocol/exchange/sync.h"

namespace qx {

// Makes a mail of what the server tells of it. Where the message is whole, it has its texts and files, which lie in
// `folder`; else they are still to be fetched. Takes the message out of the item. On QX_SEARCH.
std::shared_ptr<entity::Mail> ReadSyncItem(as::AddSyncItem* item, const entity::AccountKey& account,
                                           const std::string& folder);

// The same of the header alone, as if the message were long. So quick that others may wait for it.
std::shared_ptr<entity::Mail> ReadSyncItemHeader(as::AddSyncItem* item, const entity::AccountKey& account);

}  // namespace qx
