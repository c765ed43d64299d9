#pragma once

#include "engine/care/mailbox_space_getter.h"
#include "model/lookup/flow_types.h"

namespace qx {

// Prepares one measured mailbox of an IMAP account: lists here what is only on the server, when it is to be kept, and
// collects the stored mails of the period. Their bodies and files come when each is freed. UI thread.
class IMAPMailFreePrepare {
 public:
  IMAPMailFreePrepare(MailSpaceContext* context, MailboxSpaceEntry* entry) : context_(context), entry_(entry) {}
  void Run(MailSpaceCallback done);

 private:
  // The steps, in the order in which they run.
  void ListRemoteMails();  // until there are no more
  void DidListRemoteMails(const shared::ErrorPtr& error, const entity::MailMetas& mails);
  void CollectLocalMails();
  void Finish(MailSpaceResult result) {
    const MailSpaceCallback done = done_;  // it may destroy this
    done(result);
  }

  MailSpaceContext* const context_;
  MailboxSpaceEntry* const entry_;
  MailSpaceCallback done_;
  platform::WeakBinder weak_;
};

}  // namespace qx
