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

  // At its end.
  size_t lost() const { return lost_; }  // contacts that the server has lost; they stay here
  bool changed_any() const { return changed_any_; }
  // There may be something to be uploaded: it is known where to, or edits of both sides were joined.
  bool CallsForUplink() const { return was_located_ || changed_any_ || readded_any_; }

 private:
  using Cards = std::vector<entity::VCard>;
  using Ids = std::vector<int64_t>;

  // The steps, in the order in which they run.
  void DoFindAddressBook();
  void DoGetState();  // of a book that is known; one that has gone from its path is looked for again
  void DoListLocalCards();
  void DoQueryServerCards();
  void DoListServerCards();
  void DidListServerCards(carddav::Cards cards);
  void TakeGoneCards(const Cards& cards, size_t known);
  void DoNext();
  void DoFetch();
  void DidFetch(Cards asked, const carddav::Cards& cards);
  void DoSave();
  void DoDelete();
  void DoReadd();
  void DoKeep();   // what the server has lost
  void DoMerge();  // duplicates
  void DoSaveCtag();
  void Finish(const shared::ErrorPtr& error);

  void Run(ContactSyncRequests::Request request);
  // Goes on without an error, else finishes with it.
  DoneCallback Then(std::function<void()> next);

  const std::shared_ptr<const ContactSyncContext> context_;
  const DoneCallback done_;
  std::unique_ptr<AddressBookLocator> locator_;
  ContactSyncRequests::Request request_;

  std::string new_ctag_;
  Cards local_;                         // without text
  Cards to_fetch_;                      // changed ones, then new ones; CID 0: new
  Cards fetched_;                       // not saved yet
  size_t next_ = 0;                     // in to_fetch_
  Ids deleted_, readded_, lost_cards_;  // contact ids of cards that the server has no more
  bool complete_ = true;                // the server gave every card that it lists
  size_t lost_ = 0;
  bool was_located_ = false, changed_any_ = false, readded_any_ = false;
  platform::WeakBinder weak_;
};

}  // namespace qx
