/*
 * Frees space on a POP3 server by single deletions in small groups, and compares the server's list
 * with the ids to tell what is gone.
 */
#pragma once

#include <memory>
#include <set>
#include <string>
#include <vector>

#include "engine/care/mail_free_flow.h"
#include "engine/pop/pop_jobs.h"

namespace qx {

// What is deleted in a connection counts when that ends in order.
class MailFreeFlowPop final : public MailFreeFlow {
 public:
  explicit MailFreeFlowPop(const entity::AccountKey& account) : MailFreeFlow(account) {}
  void FreeDeleted(int64_t before, DoneCallback done) override;

 private:
  using Uids = std::set<std::string>;
  void DeleteThoseLeft(const Uids& uids, DoneCallback done);
  void DeleteByParts(std::vector<std::string> there, const Uids& uids, DoneCallback done);
  // DeleteByParts uses the same limit. As a group ends with a quit, a connection that breaks
  // undoes at most 20 deletions.
  size_t GetGroupSize() const override { return 20; }
  void Delete(const Places& places, DoneCallback done) override { DeleteFrom(0, places, nullptr, std::move(done)); }
  void DeleteFrom(size_t index, const Places& places, const shared::ErrorPtr& error, DoneCallback done);
  void LookFor(const Places& places, Outcomes found) override;

  std::unique_ptr<POPDeleteMailJob> job_;
  std::unique_ptr<POPFetchMessagesJob> list_job_;
};

}  // namespace qx
