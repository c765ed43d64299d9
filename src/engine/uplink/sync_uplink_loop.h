#pragma once

// A mail is its row in mail.db, which never changes its id; its id on the server comes and goes
// (storage/mail/server_ids.h). When an IMAP server has rebuilt a folder (another UIDVALIDITY), the next listing gives
// its mails their new ids (engine/imap/rebind_mailbox_flow.h); whoever names mails by UID hands the folder's value with
// them, and who needs a UID that is not known asks seek_remote_id.h. What the user does to mails is written and queued
// for the server in one transaction (storage/mail/sync_provider.h), which owns the queue. What a transaction does to it
// is told to storage/mail/sync_cache.h by itself, before the transaction's own answer: that is what the UI thread knows
// of the queue, and nobody else changes it. Whatever enters it starts the account's SyncUplinkLoop (engine/uplink/),
// which replays it on the server in order; what fails waits for the next pass.

#include <functional>
#include <map>
#include <memory>
#include <set>
#include <string>
#include <vector>

#include "entity/mailbox.h"
#include "model/lookup/flow_types.h"
#include "platform/base/timer.h"
#include "platform/base/weak.h"
#include "storage/mail/sync_cache.h"

namespace qx {

// Replays the queued changes of one account on its server, in the order in which the user made them. A pass takes one
// batch after the other until the queue is empty or a batch fails. What the server took, or refused for good, leaves
// the queue; else it comes first in the next pass. Base of the loops of each protocol. UI thread.
class SyncUplinkLoop {
 public:
  SyncUplinkLoop(const entity::AccountKey& account, int priority) : account_(account), priority_(priority) {}
  virtual ~SyncUplinkLoop() = default;
  SyncUplinkLoop(const SyncUplinkLoop&) = delete;

  void Start(std::function<void()> done);  // joins the pass that runs
  void Abort();                            // the account is gone: answers all who wait
  void OnServerReached();                  // somebody else has its answer: what waits for the connection goes at once

  // `held` gets a hold: the loop stands still while that lives. A pass may take very long.
  enum class HoldWhen { kBeforeNextBatch, kAfterPass };
  using Hold = std::shared_ptr<void>;
  void StartAndHold(HoldWhen when, std::function<void(Hold hold)> held);

 protected:
  using Batch = storage::SyncCache::Changes;
  enum class Verdict {
    kRefused,      // for good: no repetition would help
    kFailed,       // the fault may lie with these changes
    kUnreachable,  // the server could not be asked at all
    kOutdated,     // ids have changed: it has no such folder, which another client may have renamed, or lists it anew
  };
  virtual Verdict Judge(const shared::ErrorPtr& error) const = 0;

  // After kOutdated; the batch comes again behind it, or whatever it is then. ready(false) ends the pass.
  virtual void DoUpdateFolders(std::function<void(bool ready)> ready) { ready(true); }
  // Before each batch is taken. ready(false) ends the pass.
  virtual void DoPrepare(std::function<void(bool ready)> ready) { ready(true); }
  // Each does the whole batch() on the server, and answers once. Its changes are of one kind, mailbox and target.
  virtual void DoMarkRead(bool unread, DoneCallback done) = 0;
  virtual void DoMarkStar(bool star, DoneCallback done) = 0;
  virtual void DoMoveMails(const std::string& target, DoneCallback done) = 0;
  virtual void DoDeleteMails(DoneCallback done) = 0;
  virtual void DoSaveDrafts(DoneCallback done) = 0;  // always one
  virtual void DoMarkReplied(DoneCallback done) = 0;
  // Of a mark that the server has taken: whether it has told that the mail is there. Else the next listing of its
  // folder tells; see MovedMarks.
  virtual bool HasArrived(const entity::SyncInfo&) const { return false; }
  // Before the end of a pass. What is still queued waits for the id of its mail.
  virtual void DidReplayAll() {}

  const entity::AccountKey& account() const { return account_; }
  int priority() const { return priority_; }
  const Batch& batch() const { return batch_; }
  storage::SyncCache* GetChanges() const;
  void RetryLater(const shared::ErrorPtr& error);  // the whole pass
  // The mailbox is listed when the pass ends: there are mails in it whose ids the server has not told.
  void RefreshLater(const std::string& mailbox) { refresh_mailboxes_.insert(mailbox); }

  platform::WeakBinder weak_;  // for the replies to the loop's steps

 private:
  // The steps, in the order in which they run.
  void Next();
  void TakeBatch();
  void RunBatch();
  void DidRunBatch(const shared::ErrorPtr& error);
  void NoteMarks(bool refused);
  void DidFail(const shared::ErrorPtr& error);
  void Finish();

  void GiveHolds();
  void ShowDraftPending(bool pending);

  const entity::AccountKey account_;
  const int priority_;
  Batch batch_;
  std::vector<std::function<void()>> callbacks_;
  std::set<std::string> refresh_mailboxes_;
  bool running_ = false;
  std::vector<std::function<void()>> holders_;  // before the next batch
  int holds_ = 0;
  bool standing_ = false;  // a pass waits for their end

  size_t one_by_one_ = 0;            // changes of a batch that failed: only one of them may be at fault
  std::map<int64_t, int> failures_;  // of single changes, by LocalId
  std::set<int64_t> postponed_;      // in this pass
  platform::Timer retry_timer_;
  int64_t retry_delay_ = 0;  // ms; 0: the last pass went well
  bool is_retry_ = false;    // the pass was begun by the timer
  bool is_cut_off_ = false;  // the last pass found no server
};

}  // namespace qx
