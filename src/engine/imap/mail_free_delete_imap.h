#pragma once

#include <memory>

#include "engine/care/mail_free_delete.h"
#include "engine/imap/imap_jobs.h"

namespace qx {

class IMAPMailFreeDelete final : public MailFreeDelete {
 public:
  explicit IMAPMailFreeDelete(MailSpaceContext* context) : MailFreeDelete(context) {}

 private:
  void DeleteOnServer(const MailboxSpaceEntry& entry, const std::vector<std::string>& remote_ids,
                      DoneCallback done) override;

  std::unique_ptr<IMAPDeleteMailJob> job_;
};

}  // namespace qx
