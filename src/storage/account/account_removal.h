#pragma once

#include <cstdint>
#include <optional>
#include <string>

namespace storage {

// Takes an account out of the client, which forgets its login. With delete_data, which also serves for one that is out
// already, its contacts and calendars are deleted, and its folder goes with the next run of the account cleaner. False:
// it stays. QX_DB.
bool LogicallyDeleteAccount(int64_t account_id, bool delete_data);

// The mails that lie in the folder of an account that is not loaded. None: they cannot be read.
std::optional<int64_t> CountMails(const std::string& folder);

// A new account takes the place of one that was removed, of which only the folder goes: what else it has belongs to the
// new one. The first in the transaction that adds that, and the second behind it, and again at the next start, which
// may find that it has not come to this. QX_DB.
void ReplaceRemovedAccount(int64_t account_id);
bool GiveOnOfReplacedAccounts();  // false: of one it cannot be given yet

}  // namespace storage
