#pragma once

#include <map>
#include <memory>
#include <string>
#include <vector>

#include "engine/contacts/address_book_locator.h"
#include "engine/contacts/contact_sync_context.h"
#include "platform/base/weak.h"

namespace qx {

// Makes the stored cards of one address book those of its server, which it finds when its path is not known yet. The
// contacts caches follow as the cards come. UI thread.
class SyncDownlinkContactFlow {
 public:
  SyncDownlinkContactFlow(std::shared_ptr<const ContactSyncContext> context, DoneCallback done)
      : context_(std::move(context)), done_(std::move(done)) {}
  void Start();  // once

 private:
  using Cards = std::vector<entity::VCard>;
  using Ids = std::vector<int64_t>;

  // The steps, in the order in which they run.
  void DoFindAddressBook();
  void DoGetCtag();
  void DidGetCtag(const std::string& ctag);
  void DoListLocalCards();
  void DoQueryServerCards();
  void DoListServerCards();
  void DidListServerCards(carddav::Cards cards);
  void DoNext();
  void DoFetch();
  void DidFetch(Cards asked, const carddav::Cards& cards);
  void DoSave();
  void DoDelete();
  void DoReadd();
  void DoSaveCtag();
  void DoMerge();
  void Finish(const shared::ErrorPtr& error);

  void Run(ContactSyncRequests::Request request);
  // Goes on without an error, else finishes with it.
  DoneCallback Then(std::function<void()> next);

  const std::shared_ptr<const ContactSyncContext> context_;
  const DoneCallback done_;
  std::unique_ptr<AddressBookLocator> locator_;
  ContactSyncRequests::Request request_;

  std::string new_ctag_;
  Cards local_;            // without text
  Cards to_fetch_;         // new and changed ones; CID 0: new
  Cards fetched_;          // not saved yet
  size_t next_ = 0;        // in to_fetch_
  Ids deleted_, readded_;  // contact ids of cards that the server has no more
  bool complete_ = true;   // the server gave every card that it lists
  bool changed_any_ = false;
  platform::WeakBinder weak_;
};

}  // namespace qx
