#pragma once

#include <cstdint>
#include <optional>

#include "entity/mail_meta.h"

namespace storage {
class AccountStorage;
}

// A mail that another client puts into the inbox gets a new id there, and is stored like one that has just arrived.
// Rules must not undo that, nor forward it again. QX_DB.
namespace qx {

// The same wherever the mail lies, and it tells nothing of one that is deleted. None: the mail has no Message-ID.
std::optional<int64_t> MakeFingerprint(const entity::MailMeta& mail);

// Among the rows below `first_new_id`; those of deleted mails count as long as they are there.
bool WasStoredBefore(storage::AccountStorage* storage, const entity::MailMeta& mail, int64_t first_new_id);

}  // namespace qx
