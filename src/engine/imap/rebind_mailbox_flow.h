#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <vector>

#include "engine/frame/flow_scheduler.h"
#include "engine/frame/flow_table.h"
#include "engine/frame/mission_complete.h"
#include "entity/mailbox.h"
#include "model/lookup/flow_types.h"
#include "protocol/base/run_operation_proxy.h"
#include "protocol/imap/imap_operations.h"
#include "protocol/imap/message_batches.h"
#include "storage/mail/server_ids.h"

namespace qx {

// Gives the stored mails of an IMAP mailbox their new UIDs after the server has rebuilt it: its UIDVALIDITY is another
// one, and the old UIDs name other messages. Fetches Message-ID, date and size of all messages, the newest first, and
// matches them with the stored mails and their queued changes. What the server has no more goes here, too, but only
// when it could read all of its messages. One that was broken off is done again by the next listing.
class RebindMailboxFlow final : public MissionComplete, public mail::RunOperationProxy {
 public:
  RebindMailboxFlow(const entity::Mailbox& mailbox, int priority);
  void Run(DoneCallback done);  // joins what runs already
  // The server has an older state again, and gives UIDs for a second time, with the same UIDVALIDITY.
  void SetServerWasSetBack() { set_back_ = true; }
  void Abort(const shared::ErrorPtr& error) { Finish(error); }

 private:
  using Places = std::vector<storage::ServerPlace>;
  // On QX_DB. None: failed, or the mailbox was rebuilt once more.
  static std::optional<Places> BindMessages(const entity::Mailbox& mailbox, const mail::MessagesResult& messages);

  // The steps, in the order in which they run.
  void ListUids();
  void DidListUids(const shared::ErrorPtr& error, const mail::UidResult& result);
  void ForgetOldIds();
  void FetchIdentities();
  void DidFetchIdentities(const shared::IndexSet& batch, const shared::ErrorPtr& error, mail::MessagesResult result);
  void DidBindMessages(const std::optional<Places>& given);
  void DidBindAll();
  void RemoveUnboundMails();
  void Finish(const shared::ErrorPtr& error);

  const entity::Mailbox mailbox_;
  std::vector<DoneCallback> callbacks_;
  uint32_t uid_validity_ = 0;
  bool set_back_ = false, is_empty_ = false;
  mail::MessageBatches uids_;    // not fetched yet
  shared::IndexSet unreadable_;  // by the server: each may be any of the mails that find no message
};

// Drops the queued changes that wait for a UID in this mailbox, although no move brings their mail there.
void GiveUpLostChanges(int64_t account, const std::string& mailbox, int priority, const DoneCallback& done);

// One at a time for each mailbox.
class RebindMailboxFlowScheduler final : public FlowScheduler {
 public:
  void Run(const entity::Mailbox& mailbox, int priority, DoneCallback done, bool set_back = false);
  void OnAccountEvent(const entity::AccountMeta& account) override;
  // Mails without a message are left from a rebinding. When the server cannot read one of its messages they stay, and
  // it is not worth asking for the whole mailbox with each listing.
  bool IsWorthRepeating(const entity::Mailbox& mailbox) const;
  void OnUnreadableMessages(const entity::Mailbox& mailbox);
  // A rebuilt mailbox without any message may be a mistake of the server, whose disk is away, say. It is believed when
  // it stays so for a while.
  bool IsEmptyForLong(const entity::Mailbox& mailbox, bool is_empty);
  void SetPatience(int64_t ms) { patience_ = ms; }  // how long that is

 private:
  FlowTable<MailboxKey, RebindMailboxFlow> flows_;
  std::map<MailboxKey, int64_t> repeat_at_, empty_since_;  // ticks
  int64_t patience_ = 10 * 60 * 1000;
};

}  // namespace qx
