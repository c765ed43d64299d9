#pragma once

#include "engine/care/mailbox_space_getter.h"

namespace qx {

// Prepares a measured mailbox whose mails are not all here: lists those that are to be kept, and collects the stored
// mails of the period. Their bodies and files come when each is freed. Base of the flows of each protocol. UI thread.
class MailFreePrepare {
 public:
  virtual ~MailFreePrepare() = default;
  virtual void Run(MailSpaceCallback done) = 0;
};

}  // namespace qx
