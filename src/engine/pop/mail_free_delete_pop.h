/*
 * Turns a request to delete remote ids into a chain of single deletions, whose steps share one
 * constant copy of the list.
 */
#pragma once

#include <memory>

#include "engine/care/mail_free_delete.h"
#include "engine/pop/pop_jobs.h"

namespace qx {

class POP3MailFreeDelete final : public MailFreeDelete {
 public:
  explicit POP3MailFreeDelete(MailSpaceContext* context) : MailFreeDelete(context) {}

 private:
  void DeleteOnServer(const MailboxSpaceEntry& entry, const std::vector<std::string>& remote_ids,
                      DoneCallback done) override {
    DeleteFrom(0, std::make_shared<Uidls>(remote_ids), done);
  }
  using Uidls = const std::vector<std::string>;
  void DeleteFrom(size_t index, const std::shared_ptr<Uidls>& uidls, const DoneCallback& done);

  // The job of the present step; the next step replaces it.
  std::unique_ptr<POPDeleteMailJob> job_;
};

}  // namespace qx
