#pragma once

#include <functional>
#include <string>
#include <vector>

#include "engine/care/mailbox_space_getter.h"
#include "entity/mail_meta.h"
#include "shared/error.h"

namespace qx {

// Prepares a measured mailbox whose mails are not all here: lists those that are to be kept, and collects the stored
// mails of the period. Their bodies and files come when each is freed. UI thread; destroyed earlier it says nothing.
// Base of the flows of each protocol, which only ask the server.
class MailFreePrepare {
 public:
  MailFreePrepare(MailSpaceContext* context, MailboxSpaceEntry* entry) : context_(context), entry_(entry) {}
  virtual ~MailFreePrepare() = default;
  void Run(MailSpaceCallback done);

 protected:
  using Listed = std::function<void(const shared::ErrorPtr& error, const entity::MailMetas& mails)>;
  virtual void List(const std::vector<std::string>& remote_ids, Listed listed) = 0;  // into the store

  static constexpr int kPriority = 1;
  MailSpaceContext* const context_;
  MailboxSpaceEntry* const entry_;

 private:
  // The steps, in the order in which they run.
  void ListRemoteMails();  // until there are no more
  void DidListRemoteMails(const shared::ErrorPtr& error, const entity::MailMetas& mails);
  void CollectLocalMails();
  void Finish(MailSpaceResult result) {
    const MailSpaceCallback done = done_;  // it may destroy this
    done(result);
  }

  MailSpaceCallback done_;
  platform::WeakBinder weak_;
};

}  // namespace qx
