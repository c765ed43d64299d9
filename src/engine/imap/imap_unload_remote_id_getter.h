#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <vector>

#include "engine/frame/flow_scheduler.h"
#include "engine/frame/flow_table.h"
#include "entity/mail_meta.h"
#include "entity/mailbox.h"
#include "platform/base/weak.h"
#include "protocol/base/run_operation_proxy.h"
#include "protocol/imap/imap_results.h"
#include "protocol/imap/search_expression.h"
#include "shared/index_set.h"
#include "storage/mail/mailbox_provider.h"

namespace qx {

// A page of a mailbox on the server. uid_validity: with which its UIDs count.
struct UnloadedPage {
  uint32_t uid_validity = 0;
  shared::IndexSet records;       // the messages that were looked at
  shared::IndexSet uids;          // those of them that are not stored
  entity::MailMetas local_mails;  // those that somebody else has stored while this page was made
};

// Tells page by page which messages of an IMAP mailbox are not stored yet, without fetching anything else of them. Base
// of all kinds. When the server has rebuilt the mailbox its stored mails are bound anew first. UI thread.
class IMAPUnloadRemoteIDGetter {
 public:
  using Callback = std::function<void(const shared::ErrorPtr& error, const UnloadedPage& page)>;
  virtual ~IMAPUnloadRemoteIDGetter() = default;
  virtual void Next(Callback callback) = 0;

 protected:
  // proxy: of the owner, who outlives this; through it the search runs.
  IMAPUnloadRemoteIDGetter(const entity::Mailbox& mailbox, uint64_t batch_size, mail::RunOperationProxy* proxy)
      : mailbox_(mailbox), batch_size_(batch_size), proxy_(proxy) {}

  // Asks for the messages of the mailbox that match key_.
  void GetRemoteUIDs();
  virtual void OnRemoteUIDs(const shared::ErrorPtr& error, const mail::UidResult& messages) = 0;

  // Messages that the user has deleted or moved away, while the server has yet to learn it.
  shared::IndexSet GetLeavingUIDs() const;

  const entity::Mailbox mailbox_;
  const uint64_t batch_size_;
  mail::IMAPSearchExpression key_{.uids = shared::IndexSet::CreateWithRange(shared::MakeFullRange())};
  int64_t known_mail_id_ = INT64_MAX;  // one with a higher id was stored since the server was asked
  bool may_skip_ = false;              // the search, when nothing has come since all was stored
  platform::WeakBinder weak_;

 private:
  struct Known {
    uint32_t uid_validity = 0;
    bool has_unbound_mails = false;
    int64_t last_mail_id = 0;  // of the account
    storage::AgreedStatus agreed;
  };
  static Known ReadKnown(const entity::Mailbox& mailbox);  // QX_DB
  void AskStatus(const Known& known);
  void SearchUIDs(const Known& known);
  void DidSearchUIDs(uint32_t known_validity, const shared::ErrorPtr& error, const mail::UidResult& messages);
  void Rebind();

  mail::RunOperationProxy* const proxy_;
  bool rebound_ = false;
};

// For the user's lists: the newest page, or the one below the cursor.
class IMAPUnloadRemoteIDGetterForUI final : public IMAPUnloadRemoteIDGetter {
 public:
  IMAPUnloadRemoteIDGetterForUI(const entity::Mailbox& mailbox, bool list_new, uint64_t uid_cursor, uint64_t batch_size,
                                mail::RunOperationProxy* proxy)
      : IMAPUnloadRemoteIDGetter(mailbox, batch_size, proxy), list_new_(list_new), uid_cursor_(uid_cursor) {}
  void Next(Callback callback) override;

 private:
  void OnRemoteUIDs(const shared::ErrorPtr& error, const mail::UidResult& messages) override;
  void ListOldUids();
  void HandlePage(const mail::UidResult& messages);

  const bool list_new_;
  const uint64_t uid_cursor_;
  Callback callback_;
};

// For the listing of whole mailboxes: one look at the server, then pages of what is not stored, the newest first.
class IMAPUnloadRemoteIDGetterForPreload final : public IMAPUnloadRemoteIDGetter {
 public:
  IMAPUnloadRemoteIDGetterForPreload(const entity::Mailbox& mailbox, uint64_t batch_size,
                                     mail::RunOperationProxy* proxy)
      : IMAPUnloadRemoteIDGetter(mailbox, batch_size, proxy) {
    may_skip_ = true;
  }
  void Next(Callback callback) override;  // may be called again before it has answered

 private:
  void OnRemoteUIDs(const shared::ErrorPtr& error, const mail::UidResult& messages) override;
  void Deliver(const Callback& callback);

  enum { kNotAsked, kAsking, kKnown } state_ = kNotAsked;
  std::vector<Callback> waiting_;
  uint32_t uid_validity_ = 0;
  shared::IndexSet unloaded_;  // not handed out yet
};

}  // namespace qx
