#pragma once

#include <cstdint>

namespace storage {

// Takes an account out of the client, which forgets its login. With delete_data, which also serves for one that is out
// already, its contacts and calendars are deleted, and its folder goes with the next run of the account cleaner. False:
// it stays. QX_DB.
bool LogicallyDeleteAccount(int64_t account_id, bool delete_data);

}  // namespace storage
