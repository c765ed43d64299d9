#pragma once

#include <cstdint>

namespace qx {

constexpr int64_t kLocalBook = -1;  // entity::VCard::AccountId of what belongs to no account

// The address book of what the user adds while he sees this account. UI thread.

// For a new contact the account's own, even before its server is known. That of the cloud account when there is one,
// and the account has no server.
int64_t GetBookForNewContact(int64_t account);
// For imported contacts and groups the account's own only with a server: else they would go with the account.
int64_t GetBookForImport(int64_t account);

}  // namespace qx
