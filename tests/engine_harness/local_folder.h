/*
 * Writes a folder row straight into a client's own mail storage, inside OnDb, so that a test can
 * begin with a folder its server has yet to hear of.
 */
#pragma once

#include "storage/mail/mailbox_provider.h"
#include "tests/engine_harness/client.h"

namespace test {

// A folder of an IMAP account that its server does not have yet.
inline bool StoreLocalFolder(Client* client, int64_t account, const std::string& name) {
  return client->OnDb([&] {
    // The name serves as Id as well, so a test can find the row by it.
    return storage::GetMailboxProvider(account)->InsertMailbox({.account_id = account,
                                                                .account_kind = entity::kImap,
                                                                .Id = name,
                                                                .DisplayName = name,
                                                                .Type = entity::kUserFolder,
                                                                .SyncState = entity::kNotOnServer});
  });
}

}  // namespace test
