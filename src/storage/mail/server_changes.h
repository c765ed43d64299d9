#pragma once

#include <set>
#include <string>

#include "entity/mailbox.h"

namespace storage {

class AccountStorage;

// Tells the changes that are queued for the server from those of mails in mailboxes that it does not know. Make it for
// one batch. QX_DB.
class ServerChanges {
 public:
  explicit ServerChanges(const AccountStorage* storage);
  bool Contains(const entity::SyncInfo& change) const;

 private:
  bool IsOnItsWay(const entity::SyncInfo& change) const;
  std::string ReadPresentMailbox(const entity::SyncInfo& change) const;

  const AccountStorage* const storage_;
  bool known_ = false;  // the mailboxes could be read; else none may be taken for a local one
  std::set<std::string> on_server_;
};

}  // namespace storage
