#pragma once

#include <map>
#include <memory>
#include <set>
#include <vector>

#include "engine/contacts/contact_sync_context.h"
#include "platform/base/weak.h"

namespace qx {

// Brings the cards of one address book that were changed or deleted here to the server, one by one. What fails is
// logged and waits for the next run; a server that does not answer, or refuses the login, ends this one, and is its
// error. UI thread.
class SyncUplinkContactFlow {
 public:
  // new_cards: those go, too, of which the server does not know. It may have the same person or group by another UID,
  // which its listing shows.
  SyncUplinkContactFlow(std::shared_ptr<const ContactSyncContext> context, bool new_cards, DoneCallback done)
      : context_(std::move(context)), new_cards_(new_cards), done_(std::move(done)) {}
  void Start();  // once
  // At its end: the contact id of a card that the server does not take as it is; 0: none.
  int64_t refused() const { return refused_; }
  bool has_left_any() const { return has_left_any_; }  // that can go now

 private:
  using Cards = std::vector<entity::VCard>;  // the last one is the next

  // The steps, in the order in which they run.
  void DidReadChanged(Cards cards, const shared::ErrorPtr& error);
  void DoUpload();
  void DoPut(const entity::VCard& card);
  void DidUpload(const entity::VCard& card, const std::string& etag, const shared::ErrorPtr& error);
  void DoReadBack(const entity::VCard& card);
  void DidReadBack(entity::VCard card, carddav::Cards cards, const shared::ErrorPtr& error);
  void DoReadDeleted();
  void DidReadDeleted(Cards cards, const shared::ErrorPtr& error);
  void DoDelete();
  void DidDelete(bool deleted, const shared::ErrorPtr& error);
  void Finish(const shared::ErrorPtr& error);

  void StoreUpload(entity::VCard card);
  void Log(const shared::ErrorPtr& error) const;
  bool EndsRun(const shared::ErrorPtr& error) const;

  const std::shared_ptr<const ContactSyncContext> context_;
  const bool new_cards_;
  const DoneCallback done_;
  ContactSyncRequests::Request request_;
  Cards uploads_, deletes_;
  std::string edited_;  // text of the next upload as it is stored
  int64_t refused_ = 0;
  bool has_left_any_ = false;
  std::set<int64_t> renamed_;  // contact ids of cards that got another UID in this run
  platform::WeakBinder weak_;
};

}  // namespace qx
