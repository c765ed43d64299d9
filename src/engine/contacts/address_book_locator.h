#pragma once

#include <memory>

#include "engine/contacts/contact_sync_context.h"

namespace qx {

// Asks a CardDAV server, with the account's login, where the user's address book is. UI thread.
class AddressBookLocator {
 public:
  // Leaves the answer in `param->path`, and begins there; "": where every server should know the way. `done` may delete
  // this object.
  AddressBookLocator(std::shared_ptr<ContactSyncParam> param, DoneCallback done)
      : param_(std::move(param)), requests_(param_), done_(std::move(done)) {}
  void Start();  // once

 private:
  void Ask(size_t step);
  void Finish(const shared::ErrorPtr& error);

  const std::shared_ptr<ContactSyncParam> param_;
  const ContactSyncRequests requests_;
  const DoneCallback done_;
  ContactSyncRequests::Request request_;
};

}  // namespace qx
