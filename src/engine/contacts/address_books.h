#pragma once

#include <cstdint>

namespace qx {

constexpr int64_t kLocalBook = -1;  // entity::VCard::AccountId of what belongs to no account

// The address book of what the user adds while he sees this account: its own if that is on a server; else that of the
// cloud account, or the first that his other devices can see. UI thread.

// Where there is none, a new contact waits in the account's own for a server that may still be found.
int64_t GetBookForNewContact(int64_t account);
// Imported contacts and groups would go with the account: they belong to none then.
int64_t GetBookForImport(int64_t account);

}  // namespace qx
