#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "engine/frame/mission_complete.h"
#include "engine/listing/new_mail_notifier.h"
#include "entity/mailbox.h"
#include "model/lookup/flow_types.h"

namespace qx {

// Brings mails of one mailbox from the server into the store: those that came since the last time, or the next older
// ones. Base of the flows of each protocol. A flow lists once; who asks while it runs gets the same answer.
//
// The protocol's flow implements DoList, binds its replies with weak_, and ends with InvokeCallback and Complete, or
// with FinishWithError.
class ListMailFlow : public MissionComplete, public PriorFlow {
 public:
  explicit ListMailFlow(const entity::Mailbox& mailbox);

  void ListNew(const ListMailOptions& options, int filter, ListMailCallback callback);
  void ListOld(const ListMailOptions& options, int filter, ListMailCallback callback);
  virtual void SetProgressCallback(ProgressCallback callback) {}  // POP3 only
  void Abort(const shared::ErrorPtr& error) { FinishWithError(error); }

 protected:
  virtual void DoList(const ListMailOptions& options, int filter) = 0;
  virtual int64_t GetListCursor() const { return 0; }   // where the next page of older mails starts
  virtual ListingFacts GetFacts() const { return {}; }  // picked mails have gaps between them

  // Once, before Complete: the answer to all who wait, in tasks of their own. `mails`: all that were stored, also those
  // that a rule moved to another mailbox.
  void InvokeCallback(const shared::ErrorPtr& error, const entity::MailMetas& mails, bool has_more);
  void FinishWithError(const shared::ErrorPtr& error);
  // What everybody hears of mails that were stored.
  static void TellListed(const entity::Mailbox& mailbox, const entity::MailMetas& mails, const ListingFacts& facts);
  // For a flow that takes long: its mails appear as they come, and it says in the end that it has told.
  void TellLists(const entity::MailMetas& mails) const;

  bool list_new() const { return list_new_; }  // false: older ones
  const entity::Mailbox& mailbox() const { return mailbox_; }
  const std::string& user_address() const { return user_address_; }  // by which mails mention the user

 private:
  void List(bool list_new, const ListMailOptions& options, int filter, ListMailCallback callback);
  entity::MailMetas SelectShownMails(const entity::MailMetas& mails) const;  // for the answer

  const entity::Mailbox mailbox_;
  const std::string user_address_;
  bool list_new_ = true, running_ = false;
  std::vector<ListMailCallback> callbacks_;
};

}  // namespace qx
