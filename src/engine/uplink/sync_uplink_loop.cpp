/*
 * Replays the queued changes of an account on the server, batch by batch. Start begins a pass, in
 * which Next, TakeBatch, RunBatch and DidRunBatch follow each other until the queue is empty or
 * DidFail gives up; Finish ends the pass and calls those who waited. Between batches the loop can
 * be held, and it then stands until the last Hold is gone. Answers come through weak_, so that
 * none arrives after Abort.
 */
#include "engine/uplink/sync_uplink_loop.h"

#include <algorithm>

#include "engine/listing/mail_list_service.h"
#include "engine/uplink/moved_marks.h"
#include "entity/account_traits.h"
#include "model/cache/pending_mail_set.h"
#include "model/lookup/listable_mailbox.h"
#include "model/lookup/mailbox_cache_util.h"
#include "model/notify/notification_center.h"
#include "platform/base/command_line.h"
#include "platform/base/log.h"
#include "protocol/base/error_meaning.h"
#include "shared/thread_manager.h"
#include "storage/mail/sync_provider.h"

namespace qx {
namespace {

constexpr size_t kMostAtOnce = 100;

const char* DescribeFailure(uint8_t type) {
  switch (type) {
    case entity::kStarMail:
    case entity::kUnstarMail:
      return "Uplink mark star, account ";
    case entity::kReadMail:
    case entity::kUnreadMail:
      return "Uplink mark unread, account ";
    case entity::kDeleteMail:
      return "Uplink mark delete, account ";
    case entity::kMoveMail:
      return "Uplink mark move, account ";
    case entity::kSaveDraft:
      return "Uplink save draft, account ";
    default:
      return "Uplink mark replied, account ";
  }
}

}  // namespace

storage::SyncCache* SyncUplinkLoop::GetChanges() const {
  return storage::SyncCacheManager::GetInstance()->GetOrCreateCache(account_.id).get();
}

void SyncUplinkLoop::Start(std::function<void()> done) {
  LOG(INFO) << "Uplink Sync, account " << LogAccountKey(account_);
  callbacks_.push_back(std::move(done));
  // A call during a pass only adds its callback, which is served when that pass ends.
  if (std::exchange(running_, true)) return;
  retry_timer_.Stop();
  // Postponed changes get a new turn in each pass, but failures_ is kept: one that has failed
  // three times is postponed at its next failure at once.
  postponed_.clear();
  Next();
}

void SyncUplinkLoop::StartAndHold(HoldWhen when, std::function<void(Hold hold)> held) {
  std::function<void()> hold = [this, held = std::move(held)] {
    ++holds_;
    const std::function<void()> release = weak_.Bind([this] {
      if (--holds_ == 0 && std::exchange(standing_, false)) Next();
    });
    // The pointer is null, as only the deleter matters: it posts the release to the main thread,
    // so holds_ does not drop while held is still running.
    held(Hold(nullptr, [release](void*) { shared::PostTaskToMain(release); }));
  };
  if (when == HoldWhen::kAfterPass) return Start(std::move(hold));
  holders_.push_back(std::move(hold));
  Start({});
}

void SyncUplinkLoop::GiveHolds() {
  for (const auto& hold : std::exchange(holders_, {})) hold();
}

void SyncUplinkLoop::Next() {
  if (platform::CommandLine::ForProcess().Has("no-migration-uplink")) return Finish();
  DoPrepare(weak_.Bind([this](bool ready) { ready ? TakeBatch() : Finish(); }));
}

void SyncUplinkLoop::TakeBatch() {
  if (holds_ == 0) GiveHolds();
  // Even a Hold that was dropped at once still counts here, since its release is only posted; that
  // release then calls Next.
  standing_ = holds_ > 0;
  if (standing_) return;
  GetChanges()->GetBatch(&batch_, one_by_one_ > 0 ? 1 : kMostAtOnce);
  if (batch_.empty()) {
    LOG(INFO) << "Uplink sync info empty. Quit, account " << LogAccountKey(account_);
    DidReplayAll();
    return Finish();
  }
  if (postponed_.contains(batch_.front().LocalId)) {  // all others had their turn
    GetChanges()->Remove(false);
    return Finish();
  }
  RunBatch();
}

void SyncUplinkLoop::RunBatch() {
  const entity::SyncInfo& first = batch_.front();
  const DoneCallback done = weak_.Bind([this](const shared::ErrorPtr& error) { DidRunBatch(error); });
  switch (first.Type) {
    case entity::kStarMail:
    case entity::kUnstarMail:
      return DoMarkStar(first.Type == entity::kStarMail, done);
    case entity::kReadMail:
    case entity::kUnreadMail:
      return DoMarkRead(first.Type == entity::kUnreadMail, done);
    case entity::kDeleteMail:
      return DoDeleteMails(done);
    case entity::kMoveMail:
      return DoMoveMails(first.MailboxDest, done);
    case entity::kSaveDraft:
      ShowDraftPending(true);
      return DoSaveDrafts(done);
    case entity::kMarkReplied:
      return DoMarkReplied(done);
  }
  // Counts as done, so that a change of unknown type leaves the queue instead of blocking it.
  LOG(ERROR) << "Uplink sync type not support type " << int{first.Type} << ", account " << LogAccountKey(account_);
  DidRunBatch(nullptr);
}

void SyncUplinkLoop::DidRunBatch(const shared::ErrorPtr& error) {
  const uint8_t type = batch_.front().Type;
  if (type == entity::kSaveDraft) ShowDraftPending(false);
  if (error) LOG(ERROR) << DescribeFailure(type) << LogAccountKey(account_) << ", error " << error;
  // What the server refuses goes on below and leaves the queue like a success.
  if (error && Judge(error) != Verdict::kRefused) return DidFail(error);
  failures_.erase(batch_.front().LocalId);
  // After a batch of 100 has failed, one_by_one_ is 100 and each single change takes off one; at 0
  // full batches return. The min keeps the unsigned value from wrapping.
  one_by_one_ -= std::min(one_by_one_, batch_.size());
  retry_delay_ = 0;
  is_retry_ = false;
  if (entity::TraitsOf(account_.kind).moves_change_ids) NoteMarks(error != nullptr);
  GetChanges()->Remove(true);
  Next();
}

void SyncUplinkLoop::NoteMarks(bool refused) {
  Batch doubtful = batch_;
  std::erase_if(doubtful, [&](const entity::SyncInfo& change) { return !refused && HasArrived(change); });
  MovedMarks::Of(account_.id)->DidReplay(doubtful);
}

void SyncUplinkLoop::DidFail(const shared::ErrorPtr& error) {
  constexpr int kMostFailures = 3;
  if (Judge(error) == Verdict::kOutdated) {
    GetChanges()->Remove(false);
    return DoUpdateFolders(weak_.Bind([this](bool ready) { ready ? Next() : Finish(); }));
  }
  if (Judge(error) == Verdict::kFailed) {
    // One bad change can fail a whole batch, so its changes are tried singly from here on.
    if (batch_.size() > 1) {
      one_by_one_ = batch_.size();
      GetChanges()->Remove(false);
      return Next();
    }
    // The first two failures of a change end the pass and lead to RetryLater; the third postpones
    // it, and the pass goes on with the others.
    if (++failures_[batch_.front().LocalId] >= kMostFailures) {
      // It may fail for ever, and the others must not wait for that.
      postponed_.insert(batch_.front().LocalId);
      one_by_one_ -= std::min<size_t>(one_by_one_, 1);
      GetChanges()->Postpone();
      return Next();
    }
  }
  LOG(ERROR) << "Uplink failure. Quit, account " << LogAccountKey(account_);
  GetChanges()->Remove(false);
  RetryLater(error);
  Finish();
}

// The user may change nothing more for hours, and the server should still learn what he did without a connection. What
// he does meanwhile makes no pause longer.
void SyncUplinkLoop::RetryLater(const shared::ErrorPtr& error) {
  constexpr int64_t kWithoutConnection = 30'000, kFirst = 60'000, kLongest = 16 * kFirst;
  if (mail::IsSignInError(error)) return;  // servers lock an account after a few
  is_cut_off_ = Judge(error) == Verdict::kUnreachable;
  if (is_cut_off_) {
    retry_timer_.Start(kWithoutConnection, [this] { Start({}); });
    return;
  }
  // Failing passes wait 60'000, then 120'000, and so on up to 960'000, as long as this timer
  // started them. A pass started otherwise keeps the last delay. The exchange stands first so that
  // the flag is cleared in either case.
  if (std::exchange(is_retry_, false) || retry_delay_ == 0) {
    retry_delay_ = std::clamp(2 * retry_delay_, kFirst, kLongest);
  }
  retry_timer_.Start(retry_delay_, [this] {
    is_retry_ = true;
    Start({});
  });
}

void SyncUplinkLoop::OnServerReached() {
  if (std::exchange(is_cut_off_, false) && retry_timer_.IsRunning()) Start({});
}

void SyncUplinkLoop::Finish() {
  for (const std::string& id : std::exchange(refresh_mailboxes_, {})) {
    const entity::Mailbox mailbox = cache::GetMailboxById(account_.id, id);
    if (!mailbox.Id.empty() && IsListableRemoteMailbox(mailbox)) ListNewMails(mailbox, {}, kAllMails, 2, {});
  }
  // Cleared before the callbacks, so that one of them can start a new pass; the list is emptied
  // first, too, so that what they add is kept.
  running_ = false;
  for (const auto& callback : std::exchange(callbacks_, {})) {
    if (callback) callback();
  }
  // Serves holders whose pass ended before it came to TakeBatch, for instance when DoPrepare was
  // not ready.
  GiveHolds();
}

void SyncUplinkLoop::Abort() {
  weak_.Invalidate();
  retry_timer_.Stop();
  if (running_ && !batch_.empty() && batch_.front().Type == entity::kSaveDraft) ShowDraftPending(false);
  // Keeps Finish from listing mailboxes; the waiting callbacks are still called.
  refresh_mailboxes_.clear();
  Finish();
}

void SyncUplinkLoop::ShowDraftPending(bool pending) {
  const entity::MailKey draft{account_.id, batch_.front().MailId};
  if (pending) {
    PendingMailSet::GetInstance()->Insert(draft);
  } else {
    PendingMailSet::GetInstance()->Erase(draft);
  }
  notify::MailNotification::GetList()->Notify(&notify::MailNotification::Observer::OnMailPending, draft);
}

}  // namespace qx
