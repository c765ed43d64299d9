/*
 * Declares the IMAP side of freeing a mail. The flow owns its delete job, which lives until the
 * flow goes or another job replaces it.
 */
#pragma once

#include <memory>

#include "engine/care/mail_free_flow.h"
#include "engine/imap/imap_jobs.h"

namespace qx {

class MailFreeFlowImap final : public MailFreeFlow {
 public:
  explicit MailFreeFlowImap(const entity::AccountKey& account) : MailFreeFlow(account) {}

 private:
  void Delete(const Places& places, DoneCallback done) override;
  void LookFor(const Places& places, Outcomes found) override;

  std::unique_ptr<IMAPDeleteMailJob> job_;
};

}  // namespace qx
