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
    DeleteFrom(0, remote_ids, std::move(done));
  }
  void DeleteFrom(size_t index, const std::vector<std::string>& uidls, DoneCallback done);

  std::unique_ptr<POPDeleteMailJob> job_;
};

}  // namespace qx
