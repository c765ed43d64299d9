#pragma once

#include <cstdint>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "engine/exchange/collection_sync.h"
#include "storage/mail/server_ids.h"

namespace qx {

// Deletes mails of one folder on the server for good. Some servers put them into their trash all the same, where they
// would take as much room and show once more here. So they are deleted there, too. UI thread; who destroys it hears
// nothing more.
class ActiveSyncDeleteMailJob {
 public:
  using Mails = std::vector<storage::ServerPlace>;
  void Run(const entity::Mailbox& mailbox, Mails mails, DoneCallback done);  // one after the other

 private:
  struct Before {
    std::set<std::string> message_ids;  // of the mails
    int64_t last_mail = 0;              // of all that are here
  };
  static Before ReadBefore(int64_t account, const Mails& mails);                             // QX_DB
  static Mails FindCopies(int64_t account, const std::string& trash, const Before& before);  // QX_DB

  // The steps, in the order in which they run.
  void DoReadBefore(const entity::Mailbox& mailbox, const Mails& mails);
  void DoDelete(const entity::Mailbox& mailbox, const Mails& mails, DoneCallback done);
  void DoListTrash(int64_t account);
  void DoFindCopies(const entity::Mailbox& trash);
  void DoDeleteCopies(const entity::Mailbox& trash, const Mails& copies);
  void Finish(const shared::ErrorPtr& error);

  DoneCallback done_;
  Before before_;
  bool knows_trash_ = false;       // what lies there has come here, but for what this puts there
  bool deletes_for_good_ = false;  // the server does so by itself
  CollectionSync sync_;
  platform::WeakBinder weak_;
};

}  // namespace qx
