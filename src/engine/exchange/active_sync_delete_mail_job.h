#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "engine/exchange/collection_sync.h"

namespace qx {

// Deletes mails of one folder on the server, by their ids there. UI thread; who destroys it hears nothing more.
class ActiveSyncDeleteMailJob {
 public:
  void Run(const entity::Mailbox& mailbox, std::vector<std::string> ids, DoneCallback done) {
    CollectionSync::Job job{.mailbox = mailbox, .mode = as::SyncRequestSerializer::kDelete, .names_ids = true};
    job.fill = [ids = std::move(ids)](auto*, as::SyncCollection* wanted) {
      wanted->server_ids = ids;
      return !ids.empty();
    };
    sync_.Run(std::move(job), std::move(done));
  }

 private:
  CollectionSync sync_;
};

}  // namespace qx
