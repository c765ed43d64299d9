#include "engine/exchange/sync_uplink_loop_active_sync.h"

#include <algorithm>

#include "engine/downlink/downlink_service.h"
#include "engine/folders/folder_service.h"
#include "engine/frame/flow_manager.h"
#include "engine/listing/list_mail_flow_scheduler.h"
#include "engine/listing/mail_list_service.h"
#include "engine/server_ids/mail_changes.h"
#include "engine/server_ids/vanished_mails.h"
#include "engine/uplink/moved_marks.h"
#include "model/lookup/listable_mailbox.h"
#include "model/lookup/mail_cache_util.h"
#include "model/lookup/mailbox_cache_util.h"
#include "platform/base/log.h"
#include "protocol/base/error_meaning.h"
#include "shared/thread_manager.h"
#include "storage/app/main_storage.h"
#include "storage/mail/account_storage.h"
#include "storage/mail/mail_meta_provider.h"
#include "storage/mail/mail_property_provider.h"
#include "storage/mail/sync_provider.h"

namespace qx {
namespace {

using Batch = storage::SyncCache::Changes;

constexpr const char* kName = "qx::SyncUplinkLoopActiveSync";
enum MoveStatus { kNoSource = 1, kMoved = 3, kSameFolder = 4, kLocked = 7 };

// Not an error of the database, which would be final.
shared::ErrorPtr MakeTryAgainError() {
  return shared::MakeNetError(0, kName, "Changes of mails have to be tried again.");
}

// Their folder has started over since they were taken: the next batch is without those that lack an id.
constexpr uint32_t kLackIds = 1;
shared::ErrorPtr MakeLackError() {
  return shared::MakeNetError(kLackIds, kName, "Changes of mails wait for ids.");
}

// As the queue has them now: a folder that has started over has other ids.
std::optional<entity::SyncInfo> ReadQueued(storage::AccountStorage* storage, const entity::SyncInfo& change) {
  Batch queued;
  if (!storage->sync_provider()->ReadByMail(change.MailId, &queued)) return std::nullopt;
  const auto found = std::ranges::find(queued, change.LocalId, &entity::SyncInfo::LocalId);
  return found == queued.end() ? std::nullopt : std::optional(*found);
}

// The server has the mail in a folder from which the user has moved it on: only the later change has its id there.
bool MovesOn(storage::AccountStorage* storage, const entity::SyncInfo& move) {
  Batch queued;
  return storage->sync_provider()->ReadByMail(move.MailId, &queued) &&
         std::ranges::any_of(queued, [&](const entity::SyncInfo& change) {
           return entity::IsLeaving(change) && change.LocalId > move.LocalId &&
                  storage::IsValidRemoteId(change.RemoteId);
         });
}

// What a listing was quicker to tell of a moved mail than the answer to the move. Another id is that of a copy there.
std::set<std::string> ReadIdsIn(storage::AccountStorage* storage, const storage::ServerPlace& place) {
  std::set<std::string> ids;
  const auto add = [&](const std::string& mailbox, const std::string& id) {
    if (mailbox == place.mailbox && storage::IsValidRemoteId(id)) ids.insert(id);
  };
  entity::MailMetaPtr mail;
  Batch queued;
  if (storage->mailmeta_provider()->GetMailMeta(place.mail_id, &mail)) add(mail->Mailbox, mail->RemoteId);
  storage->sync_provider()->ReadByMail(place.mail_id, &queued);
  for (const entity::SyncInfo& change : queued) add(change.Mailbox, change.RemoteId);
  return ids;
}

}  // namespace

SyncUplinkLoop::Verdict SyncUplinkLoopActiveSync::Judge(const shared::ErrorPtr& error) const {
  if (error->domain == kName && error->code == kLackIds) return Verdict::kOutdated;
  constexpr uint32_t kFirstCommon = 101;  // from here on the numbers mean the same for all commands
  if (error->domain == "Exchange Sync Status" && error->code < kFirstCommon) {
    // The key is unknown again and again, or the server has a fault or other work.
    constexpr uint32_t kPassing[] = {3, 5, 9, 13, 16};
    return std::ranges::find(kPassing, error->code) != std::end(kPassing) ? Verdict::kFailed : Verdict::kRefused;
  }
  // One change at which the server breaks down must not keep the others here.
  if (error->domain == "Exchange Http Error" && (error->code == 500 || error->code == 501)) return Verdict::kFailed;
  if (error->category == shared::Error::kLogic) return Verdict::kRefused;  // the folder is gone, and its mails with it
  switch (mail::MeaningOf(error)) {
    case mail::Meaning::kNoConnection:
    case mail::Meaning::kLoginRefused:
    case mail::Meaning::kLater:
      return Verdict::kUnreachable;
    default:
      return Verdict::kFailed;
  }
}

// Whether a mail was still there when it was marked, and what becomes of it where it was moved to, the server tells
// only when these folders are listed. What the user does one after the other is listed together.
void SyncUplinkLoopActiveSync::DidReplayAll() {
  constexpr int64_t kPauseMs = 1000;
  if (changed_.empty() || listing_timer_.IsRunning()) return;
  listing_timer_.Start(kPauseMs, [this] {
    for (const std::string& id : std::exchange(changed_, {})) {
      const entity::Mailbox mailbox = cache::GetMailboxById(account().id, cache::GetPresentMailboxId(account().id, id));
      if (!mailbox.Id.empty() && IsListableRemoteMailbox(mailbox)) BringIntoStep(mailbox, priority(), {});
    }
  });
}

void SyncUplinkLoopActiveSync::DoMarkRead(bool unread, DoneCallback done) {
  as::SyncCollection change;
  change.change_flags = as::SyncCollection::kRead;
  change.read = !unread;
  Run(as::SyncRequestSerializer::kChange, change, std::move(done));
}

void SyncUplinkLoopActiveSync::DoMarkStar(bool star, DoneCallback done) {
  as::SyncCollection change;
  change.change_flags = as::SyncCollection::kFlag;
  change.flag_status = star ? as::kFlagged : as::kNotFlagged;
  Run(as::SyncRequestSerializer::kChange, change, std::move(done));
}

// Some servers never tell what others have done to a mail that is marked from here, so they are heard first. Who lists
// the folder already may need long for it: his next page is enough, and goes before the mark.
void SyncUplinkLoopActiveSync::Run(as::SyncRequestSerializer::Mode mode, const as::SyncCollection& change,
                                   DoneCallback done) {
  const bool marks = mode == as::SyncRequestSerializer::kChange;
  if (marks) changed_.insert(batch().front().Mailbox);
  CollectionSync::Job job{
      .mailbox = cache::GetMailboxById(account().id, batch().front().Mailbox), .mode = mode, .urgent = true};
  job.mailbox.account_id = account().id;
  job.mailbox.Id = batch().front().Mailbox;
  const auto lack_ids = std::make_shared<bool>();
  job.fill = [changes = batch(), change, lack_ids](storage::AccountStorage* storage, as::SyncCollection* wanted) {
    as::SyncCollection filled = change;
    filled.sync_key = wanted->sync_key;
    filled.collection_id = wanted->collection_id;
    *lack_ids = false;
    for (const entity::SyncInfo& each : changes) {
      const auto queued = ReadQueued(storage, each);
      if (queued && storage::IsValidRemoteId(queued->RemoteId)) filled.server_ids.push_back(queued->RemoteId);
      *lack_ids |= queued && queued->RemoteId == entity::kIdOnItsWay;
    }
    *wanted = std::move(filled);
    return !*lack_ids && !wanted->server_ids.empty();
  };
  const auto run = [=, this] {
    sync_ = std::make_unique<CollectionSync>();
    sync_->Run(job, weak_.Bind([done, lack_ids](const shared::ErrorPtr& error) {
      done(!error && *lack_ids ? MakeLackError() : error);
    }));
  };
  if (!marks) return run();
  if (FlowManager::GetInstance()->Get<ListMailFlowScheduler>()->IsListingNew(job.mailbox)) {
    ListNewMails(job.mailbox, {}, kAllMails, kUserWaits, {});  // which hurries it up
    return run();
  }
  ListNewMails(job.mailbox, {}, kAllMails, priority(),
               weak_.Bind([=, this](const shared::ErrorPtr& error, const entity::MailMetas&, const ListMailResult&) {
                 // One mail at which the server breaks down says nothing of the others.
                 error&& Judge(error) == Verdict::kUnreachable ? done(error) : run();
               }));
}

void SyncUplinkLoopActiveSync::DoMoveMails(const std::string& target, DoneCallback done) {
  if (cache::GetMailboxById(account().id, target).SyncState == entity::kNotOnServer) return DoMakeTarget(target, done);
  has_waiting_ = has_moved_again_ = false;
  changed_.insert(target);
  Move(batch(), target, done);
}

void SyncUplinkLoopActiveSync::Move(const Batch& moves, const std::string& target, const DoneCallback& done) {
  moving_ = moves;
  as::MoveItemsRequestSerializer command;
  for (const entity::SyncInfo& move : moves) {
    if (storage::IsValidRemoteId(move.RemoteId)) command.moves.push_back({move.RemoteId, move.Mailbox, target});
  }
  if (command.moves.empty()) return LookForUnknown(moves, target, done);
  const auto did_move = [=, this](const std::shared_ptr<as::MoveItemsResponse>& answer, const shared::ErrorPtr& error) {
    if (!error) return DidMoveMails(*answer, target, done);
    turn_.reset();
    done(error);
  };
  const AccountTurns::Folders folders = {moves.front().Mailbox, target};
  AccountTurns::GetInstance()->Wait(account().id, folders, true, weak_.Bind([=, this](AccountTurns::Turn turn) {
    turn_ = std::move(turn);
    move_command_.Run(account().id, command, weak_.Bind(did_move));
  }));
}

// Another client has deleted it while mails were on their way there. It gets another id, and the moves know it.
void SyncUplinkLoopActiveSync::DoMakeTarget(const std::string& target, const DoneCallback& done) {
  SyncLocalFolders(account().id, priority(),
                   weak_.Bind([this, target, done](int64_t, bool, const shared::ErrorPtr& error) {
                     const std::string made = cache::GetPresentMailboxId(account().id, target);
                     const bool is_made = cache::GetMailboxById(account().id, made).SyncState == entity::kOnServer;
                     is_made ? DoMoveMails(made, done) : done(error ? error : MakeTryAgainError());
                   }));
}

// The same id may be that of mails in several folders, so each answer belongs to the next move that has it.
SyncUplinkLoopActiveSync::Moves SyncUplinkLoopActiveSync::SortMoves(const Batch& batch,
                                                                    const as::MoveItemsResponse& answer,
                                                                    bool has_target) {
  Moves moves;
  std::vector<as::MoveItemsResponse::Item> items = answer.items;
  for (const entity::SyncInfo& move : batch) {
    if (!storage::IsValidRemoteId(move.RemoteId)) {  // a listing has told that it is gone
      moves.unknown.push_back(move);
      continue;
    }
    const auto item = std::ranges::find(items, move.RemoteId, &as::MoveItemsResponse::Item::source_message_id);
    if (item == items.end()) {
      moves.has_waiting = true;
      continue;
    }
    if (item->status == kMoved || item->status == kSameFolder) {
      const std::string& id = item->status == kMoved ? item->destination_message_id : move.RemoteId;
      moves.moved.push_back({move.MailId, move.MailboxDest, id.empty() ? entity::kIdOnItsWay : id});
      moves.finished.push_back(move.LocalId);
    } else if (item->status == kNoSource && has_target) {
      moves.unknown.push_back(move);
    } else if (item->status == kLocked) {
      moves.has_waiting = true;
    } else {
      LOG(ERROR) << "Exchange.Move one item " << item->source_message_id << " return status " << item->status;
      moves.refused.push_back(move);
      moves.finished.push_back(move.LocalId);
    }
    items.erase(item);
  }
  return moves;
}

void SyncUplinkLoopActiveSync::DidMoveMails(const as::MoveItemsResponse& answer, const std::string& target,
                                            const DoneCallback& done) {
  AccountTurns::Turn turn = std::exchange(turn_, nullptr);  // until the new ids are stored
  if (answer.status != 1 && answer.items.empty()) {         // it has done none of them
    return done(as::CreateStatusError(as::StatusOf::kMoveItems, answer.status));
  }
  // Some servers do not tell a missing target from a missing mail; one that the user has deleted is not here either.
  const std::string present = cache::GetPresentMailboxId(account().id, target);
  const bool has_target = !cache::GetMailboxById(account().id, present).Id.empty();
  const auto moves = std::make_shared<Moves>(SortMoves(moving_, answer, has_target));
  const bool posted = shared::PostTaskForResult(
      shared::QX_DB, [id = account().id, moves] { return StoreMoves(id, moves.get()); },
      weak_.Bind([=, this](bool stored) mutable {
        turn.reset();
        stored ? DidStoreMoves(*moves, target, done)
               : done(MakeTryAgainError());  // those that were moved are found then
      }));
  if (!posted) done(MakeTryAgainError());
}

bool SyncUplinkLoopActiveSync::StoreMoves(int64_t account, Moves* moves) {
  storage::AccountStorage* const storage = storage::GetAccountStorage(account);
  if (!storage) return false;
  const auto is_noted = [&](const storage::ServerPlace& place) {
    const std::set<std::string> known = ReadIdsIn(storage, place);
    if (known.contains(place.remote_id) || !storage::IsValidRemoteId(place.remote_id)) return true;
    moves->has_twins |= !known.empty();
    return storage->property_provider()->SetUnlisted(place.mail_id);
  };
  const bool stored = storage->ExecuteInTransaction([&] {
    return std::ranges::all_of(moves->moved, is_noted) && storage::SetMovedRemoteIds(storage, moves->moved) &&
           storage::RestoreRefusedMoves(storage, moves->refused) &&
           storage->sync_provider()->RemoveSyncInfos(moves->finished) &&
           (!moves->has_twins || storage::ForgetRemoteIds(storage, moves->moved.front().mailbox, 0));
  });
  if (!stored) return false;
  for (const entity::SyncInfo& move : moves->refused) {
    entity::MailMetaPtr mail;
    if (storage->mailmeta_provider()->GetMailMeta(move.MailId, &mail) && mail->Mailbox == move.Mailbox) {
      moves->restored.push_back(mail);
    }
  }
  return true;
}

void SyncUplinkLoopActiveSync::DidStoreMoves(const Moves& moves, const std::string& target, const DoneCallback& done) {
  cache::TakeRemoteIds(account().id, moves.moved);
  if (moves.has_twins) cache::ForgetRemoteIds(account().id, moves.moved.front().mailbox);
  PublishRestoredMails(account().id, moves.restored);
  if (!moves.restored.empty()) SyncFolders(account().id, priority(), {});  // the target may be gone
  has_waiting_ |= moves.has_waiting;
  if (!moves.unknown.empty()) return LookForUnknown(moves.unknown, target, done);
  done(has_waiting_ ? MakeTryAgainError() : nullptr);
}

// An earlier attempt may have moved them without an answer, another client may have, or the folder has other ids.
void SyncUplinkLoopActiveSync::LookForUnknown(const Batch& unknown, const std::string& target,
                                              const DoneCallback& done) {
  const auto list = [this, done](const std::string& mailbox, std::function<void()> then) {
    ListNewMails(cache::GetMailboxById(account().id, mailbox), {}, kAllMails, priority(),
                 weak_.Bind([done, then = std::move(then)](const shared::ErrorPtr& error, const entity::MailMetas&,
                                                           const ListMailResult&) {
                   const bool is_folder_gone = error && error->category == shared::Error::kLogic;
                   error && !is_folder_gone ? done(error) : then();
                 }));
  };
  const entity::SyncInfo& first = unknown.front();
  list(first.Mailbox, [=, this] {
    list(first.MailboxDest, [=, this] {
      const bool posted = shared::PostTaskForResult(
          shared::QX_DB, [id = account().id, unknown] { return FindLostMails(id, unknown); },
          weak_.Bind([=, this](const std::optional<Unfound>& unfound) { DidLookForUnknown(unfound, target, done); }));
      if (!posted) done(MakeTryAgainError());
    });
  });
}

std::optional<SyncUplinkLoopActiveSync::Unfound> SyncUplinkLoopActiveSync::FindLostMails(int64_t account,
                                                                                         const Batch& unknown) {
  storage::AccountStorage* const storage = storage::GetAccountStorage(account);
  Unfound unfound;
  std::vector<int64_t> found;
  if (!storage) return std::nullopt;
  for (const entity::SyncInfo& move : unknown) {
    const auto queued = ReadQueued(storage, move);
    const bool has_id = queued && storage::IsValidRemoteId(queued->RemoteId);
    if (has_id && queued->RemoteId != move.RemoteId) return std::nullopt;  // what has that id shows only once it moves
    entity::MailMetaPtr mail;                                              // none: deleted meanwhile
    if (!storage->mailmeta_provider()->GetMailMeta(move.MailId, &mail) || storage::IsValidRemoteId(mail->RemoteId) ||
        MovesOn(storage, move)) {
      found.push_back(move.LocalId);
    } else if (has_id && IsOnServer(storage, move.Mailbox)) {
      unfound.unseen.push_back(move);
    } else {
      unfound.lost.push_back(mail);
    }
  }
  storage->sync_provider()->RemoveSyncInfos(found);  // at once: listings wait for what is queued
  return unfound;
}

void SyncUplinkLoopActiveSync::DidLookForUnknown(const std::optional<Unfound>& unfound, const std::string& target,
                                                 const DoneCallback& done) {
  if (!unfound) return done(MakeTryAgainError());
  MovedMarks::Of(account().id)->DidLeave(unfound->lost);
  std::vector<int64_t> lost;
  for (const entity::MailMetaPtr& mail : unfound->lost) lost.push_back(mail->LocalId);
  RemoveLostMails(account().id, lost, weak_.Bind([=, this, unseen = unfound->unseen](const shared::ErrorPtr& error) {
    if (!error && !unseen.empty()) return MoveUnseen(unseen, target, done);
    done(error || has_waiting_ ? MakeTryAgainError() : nullptr);
  }));
}

// While somebody renames a folder some servers find none of its mails. If that lasts until the next pass, they may have
// gone without a word: then the server lists the whole folder.
void SyncUplinkLoopActiveSync::MoveUnseen(const Batch& unseen, const std::string& target, const DoneCallback& done) {
  if (!std::exchange(has_moved_again_, true)) return Move(unseen, target, done);
  const entity::Mailbox mailbox{.account_id = account().id, .Id = unseen.front().Mailbox};
  if (doubtful_.insert(mailbox.Id).second) return done(MakeTryAgainError());
  doubtful_.erase(mailbox.Id);
  AccountTurns::GetInstance()->Wait(account().id, {mailbox.Id}, true, weak_.Bind([=, this](AccountTurns::Turn turn) {
    turn_ = std::move(turn);
    ForgetFolder(mailbox, weak_.Bind([=, this](bool forgotten) {
      turn_.reset();
      forgotten ? LookForUnknown(unseen, target, done) : done(MakeTryAgainError());
    }));
  }));
}

}  // namespace qx
