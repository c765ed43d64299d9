#pragma once

#include <string>
#include <vector>

#include "engine/exchange/collection_sync.h"
#include "protocol/exchange/mail_commands.h"

namespace qx {

// Deletes mails of one folder on the server for good. Some servers put what is deleted elsewhere into their trash,
// where it would take as much room and show once more here. So the mails are moved there first. UI thread; who destroys
// it hears nothing more.
class ActiveSyncDeleteMailJob {
 public:
  using Ids = std::vector<std::string>;
  void Run(const entity::Mailbox& mailbox, const Ids& ids, DoneCallback done);  // one after the other

 private:
  void DidMove(const entity::Mailbox& trash, size_t asked, const as::MoveItemsResponse& answer,
               const DoneCallback& done);
  void DoDelete(const entity::Mailbox& mailbox, const Ids& ids, DoneCallback done);

  bool has_listed_trash_ = false;
  AccountTurns::Turn turn_;
  ExchangeCommand move_;
  CollectionSync sync_;
  platform::WeakBinder weak_;
};

}  // namespace qx
