/*
 * Connects the flow that frees space for single mails and the deletion for whole folders to the
 * ActiveSync jobs that do the work, each owning its job so that it lives as long as the request
 * needs.
 */
#pragma once

#include <memory>

#include "engine/care/mail_free_delete.h"
#include "engine/care/mail_free_flow.h"
#include "engine/exchange/active_sync_delete_mail_job.h"

namespace qx {

class MailFreeFlowActiveSync final : public MailFreeFlow {
 public:
  explicit MailFreeFlowActiveSync(const entity::AccountKey& account) : MailFreeFlow(account) {}

 private:
  void Delete(const Places& places, DoneCallback done) override;
  void LookFor(const Places& places, Outcomes found) override;

  ActiveSyncDeleteMailJob job_;
  // Made anew for each lookup, which destroys the one before.
  std::unique_ptr<CollectionSync> look_;
};

class ActiveSyncMailFreeDelete final : public MailFreeDelete {
 public:
  explicit ActiveSyncMailFreeDelete(MailSpaceContext* context) : MailFreeDelete(context) {}

 private:
  void DeleteOnServer(const MailboxSpaceEntry& entry, const std::vector<std::string>& remote_ids,
                      DoneCallback done) override;

  ActiveSyncDeleteMailJob job_;
};

}  // namespace qx
