#pragma once

#include "engine/care/mail_free_prepare.h"
#include "model/lookup/flow_types.h"

namespace qx {

class IMAPMailFreePrepare final : public MailFreePrepare {
 public:
  IMAPMailFreePrepare(MailSpaceContext* context, MailboxSpaceEntry* entry) : context_(context), entry_(entry) {}
  void Run(MailSpaceCallback done) override;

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
