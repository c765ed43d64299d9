/*
 * Finds the address book with three questions, each asked at the path that the previous answer
 * gave. Ask takes them from kSteps and calls itself from the response, and Finish reports the end
 * or the first error.
 */
#include "engine/contacts/address_book_locator.h"

#include <iterator>

namespace qx {
namespace {

struct Step {
  ContactSyncRequests::Request (ContactSyncRequests::*ask)(ContactSyncRequests::TextCallback path) const;
  const char* failure;
};
constexpr Step kSteps[] = {
    {&ContactSyncRequests::CurrentUserPrincipal, "Can not find DAV:current-user-principal"},
    {&ContactSyncRequests::AddressbookHomeSet, "Can not find CARDDAV:addressbook-home-set"},
    {&ContactSyncRequests::ResourceType, " Can not find DAV:resourcetype"},
};

}  // namespace

void AddressBookLocator::Start() {
  if (param_->path.empty()) param_->path = "/.well-known/carddav";
  Ask(0);
}

void AddressBookLocator::Ask(size_t step) {
  if (step == std::size(kSteps)) {
    if (!param_->path.ends_with('/')) param_->path += '/';
    return Finish(nullptr);
  }
  request_ = (requests_.*kSteps[step].ask)([this, step](const std::string& href, const shared::ErrorPtr& error) {
    // The comparison with "/" allows this fallback only once.
    if (step == 0 && error && error->code == 404 && param_->path != "/") {
      param_->path = "/";  // not every server has the path that leads to the others
      return Ask(0);
    }
    // An answer without a link also fails, with the text of its step.
    if (error || href.empty()) return Finish(error ? error : MakeContactSyncError(0, kSteps[step].failure));
    param_->path = webdav::GetHrefPath(href);
    Ask(step + 1);
  });
  request_->Start();
}

void AddressBookLocator::Finish(const shared::ErrorPtr& error) {
  // A copy, since the call may delete this object and done_ with it.
  const DoneCallback done = done_;
  done(error);
}

}  // namespace qx
