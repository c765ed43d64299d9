// How the loop of an IMAP account replays moves: each once, wherever an attempt was broken off.
#include <algorithm>
#include <set>

#include "engine/folders/folder_service.h"
#include "engine/imap/sync_uplink_loop_imap.h"
#include "engine/server_ids/mail_changes.h"
#include "engine/server_ids/vanished_mails.h"
#include "model/lookup/mail_cache_util.h"
#include "model/lookup/mailbox_cache_util.h"
#include "platform/base/log.h"
#include "protocol/base/error_code.h"
#include "protocol/base/operation_manager.h"
#include "shared/thread_manager.h"
#include "storage/app/main_storage.h"
#include "storage/mail/account_storage.h"
#include "storage/mail/mail_meta_provider.h"
#include "storage/mail/sync_provider.h"

namespace qx {
namespace {

// Not an error of the database, which would be final.
shared::ErrorPtr MakeStorageError() {
  // Judge answers kRefused to errors of the database; this one gives kFailed, so the moves are not
  // taken for refused.
  return shared::MakeLogicError(0, "qx::SyncUplinkLoopImap", "Moves cannot be stored now.");
}

// Which message of a mailbox is which mail. For a mail that is still to come there a listing has only supposed it.
struct Claims {
  // UIDs that belong to other mails, so a moved message cannot have got one of them.
  shared::IndexSet taken;
  std::map<int64_t, uint32_t> supposed;  // by mail
};

// Sorts the UIDs known in a mailbox into taken and supposed ones. The changes must come in the
// order of the queue, and `claims` must be empty at the start. False means that the store could
// not be read.
bool ReadClaims(storage::AccountStorage* storage, const std::vector<entity::SyncInfo>& changes,
                const std::string& mailbox, Claims* claims) {
  std::vector<storage::UidEntry> rows;
  if (!storage->mailmeta_provider()->GetUidMap(mailbox, true, &rows)) return false;
  std::set<int64_t> arriving;
  for (const entity::SyncInfo& change : changes) {
    const uint32_t uid = change.Mailbox == mailbox ? storage::ParseUid(change.RemoteId) : 0;
    // Only moves earlier in the queue count here. If mail 5 moves to B and is then starred there
    // as UID 31, then 31 is supposed. If it is starred in B as UID 12 before it leaves and later
    // returns, 12 is taken, for it did lie there.
    if (uid != 0 && arriving.contains(change.MailId)) claims->supposed.emplace(change.MailId, uid);
    if (uid != 0 && !arriving.contains(change.MailId)) claims->taken.AddIndex(uid);
    if (change.Type == entity::kMoveMail && change.MailboxDest == mailbox) arriving.insert(change.MailId);
  }
  for (const storage::UidEntry& row : rows) {
    // The rows show the mails as they are after the whole queue, so they are checked against all
    // arriving mails. emplace keeps a UID that the queue has already supplied.
    if (arriving.contains(row.mail_id)) claims->supposed.emplace(row.mail_id, static_cast<uint32_t>(row.uid));
    if (!arriving.contains(row.mail_id)) claims->taken.AddIndex(row.uid);
  }
  return true;
}

bool IsSameMove(const entity::SyncInfo& a, const entity::SyncInfo& b) {
  // The RemoteId is left out on purpose: a listing can give a waiting change a new one, and it is
  // still the same move.
  return a.LocalId == b.LocalId && a.MailId == b.MailId && a.MailboxDest == b.MailboxDest;
}

}  // namespace

// Goes through up to four steps: the target is made if need be, its mark is fetched, the moves are
// begun in the store, and the messages are moved. The moves of a batch share their source and
// target.
void SyncUplinkLoopImap::DoMoveMails(const std::string& target, DoneCallback done) {
  if (cache::GetMailboxById(account().id, target).SyncState == entity::kNotOnServer) return DoMakeTarget(target, done);
  // Without an error and without new UIDs, DidMoveMails takes all mails of the batch for lost.
  if (IsMailboxGone()) return DidMoveMails(nullptr, {}, {}, done);
  // Taken out of the member, so a stored mark serves one attempt at most.
  const std::optional<MarkedMove> marked = std::exchange(untried_, std::nullopt);
  const int64_t untried = marked && IsSameMove(marked->move, batch().front()) ? marked->move.LocalId : 0;
  // The mark stored with the end of the previous move spares a question to the server. If move 8
  // has one, a batch of 8 alone begins at once; a batch of 8 and 9 asks for a fresh mark, and 8
  // still counts as untried.
  if (untried != 0 && batch().size() == 1) return DoBeginMoves(marked->mark, untried, done);
  const auto operation = MakeOperation<mail::IMAPFolderMarkOperation>(done);
  if (!operation) return;
  operation->SetDestination(target);
  operation->SetCallback(weak_.Bind([this, untried, done](const shared::ErrorPtr& error, const mail::FolderMark& mark) {
    // A failure takes the same way as that of the move itself, so refused mails get back to their
    // old mailbox.
    error ? DidMoveMails(error, {}, {}, done) : DoBeginMoves(mark, untried, done);
  }));
  mail::GetIMAPOperationManager()->Add(operation);
}

// It is made before mails move there, unless the client ended, or had no connection, before that.
void SyncUplinkLoopImap::DoMakeTarget(const std::string& target, const DoneCallback& done) {
  SyncLocalFolders(account().id, priority(),
                   weak_.Bind([this, target, done](int64_t, bool, const shared::ErrorPtr& error) {
                     // The cached state decides, not the outcome of the whole run: another folder
                     // may have failed while this one was made. It also keeps DoMoveMails from
                     // coming straight back here.
                     if (cache::GetMailboxById(account().id, target).SyncState == entity::kOnServer) {
                       return DoMoveMails(target, done);
                     }
                     // The run may end without an error and still leave this folder out, so `done`
                     // needs an error of its own then.
                     done(error ? error
                                : shared::MakeLogicError(0, "qx::SyncUplinkLoopImap",
                                                         "The server does not have the target folder yet."));
                   }));
}

void SyncUplinkLoopImap::DoBeginMoves(const mail::FolderMark& mark, int64_t untried, const DoneCallback& done) {
  const bool posted = shared::PostTaskForResult(
      shared::QX_DB,
      [id = account().id, moves = batch(), mark, untried] { return BeginMoves(id, moves, mark, untried); },
      weak_.Bind([this, done](const std::optional<Attempt>& attempt) { DidBeginMoves(attempt, done); }));
  if (!posted) done(MakeStorageError());
}

// Runs on QX_DB. Notes in the store that the moves begin, before the server hears of them, and
// gathers what the operation needs to recognize messages that an earlier attempt has moved.
std::optional<SyncUplinkLoopImap::Attempt> SyncUplinkLoopImap::BeginMoves(int64_t account, const Batch& moves,
                                                                          const mail::FolderMark& mark,
                                                                          int64_t untried) {
  storage::AccountStorage* const storage = storage::GetAccountStorage(account);
  Batch queue;
  Claims claims;
  if (!storage || !storage->sync_provider()->ReadAll(&queue) ||
      !ReadClaims(storage, queue, moves.front().MailboxDest, &claims))
    return std::nullopt;
  Attempt attempt{.taken = std::move(claims.taken)};
  // The first later move in the queue. Its target goes along with this batch, so that its mark can
  // be had in the same operation.
  const auto next = std::ranges::find_if(queue, [&](const entity::SyncInfo& change) {
    return change.Type == entity::kMoveMail && change.LocalId > moves.back().LocalId;
  });
  if (next != queue.end()) attempt.next = *next;
  const auto begin = [&](const entity::SyncInfo& move) {
    // Each message has its own copy of the mark, because BeginMove gets pointers into it and
    // reports for each move whether it was begun before.
    mail::MovingMessage message{.uid = storage::ParseUid(move.RemoteId), .mark = mark};
    entity::MailMetas mail;
    if (!storage->mailmeta_provider()->GetMailMetasByIds({move.MailId}, &mail, storage::RowScope::kAll)) return false;
    if (!storage->sync_provider()->BeginMove(move, &message.mark.uid_validity, &message.mark.uid_next,
                                             &message.tried)) {
      return false;
    }
    // MarkNextMove has begun this one in the store already, so it looks tried although no attempt
    // has reached the server.
    if (move.LocalId == untried) message.tried = false;
    if (mail.empty()) LOG(ERROR) << "Mail " << move.MailId << " is not here any more. Its move is dropped.";
    // Not a failure: the transaction goes on without this message. As it gets no new UID,
    // DidMoveMails later counts the mail as lost if the operation succeeds.
    if (mail.empty() || message.uid == 0) return true;
    message.known = mail::KnownMessage::Of(*mail[0]);
    // Gives 0 when no UID has been supposed for the mail.
    message.supposed_uid = claims.supposed[move.MailId];
    attempt.messages.push_back(std::move(message));
    return true;
  };
  // Either all moves of the batch are begun or none. all_of stops at the first failure, and the
  // messages gathered until then are dropped.
  if (!storage->ExecuteInTransaction([&] { return std::ranges::all_of(moves, begin); })) return std::nullopt;
  return attempt;
}

void SyncUplinkLoopImap::DidBeginMoves(const std::optional<Attempt>& attempt, const DoneCallback& done) {
  if (!attempt) return done(MakeStorageError());
  const auto operation = MakeOperation<mail::IMAPMoveOperation>(done);
  // The missing account has been reported to `done`.
  if (!operation) return;
  operation->SetMessages(attempt->messages);
  operation->SetDestination(batch().front().MailboxDest, attempt->taken);
  operation->SetNextDestination(attempt->next.MailboxDest);
  operation->SetCallback(
      weak_.Bind([this, next = attempt->next, done](const shared::ErrorPtr& error, const mail::MoveResult& result) {
        DidMoveMails(error, result, next, done);
      }));
  mail::GetIMAPOperationManager()->Add(operation);
}

// Sorts the batch by what became of each mail. An error may come with results, since part of the
// batch can have moved before it.
void SyncUplinkLoopImap::DidMoveMails(const shared::ErrorPtr& error, const mail::MoveResult& result,
                                      const entity::SyncInfo& next, const DoneCallback& done) {
  const std::map<uint32_t, uint32_t> new_uids(result.uids.begin(), result.uids.end());
  const bool refused = error && Judge(error) == Verdict::kRefused;
  Moves moves;
  for (const entity::SyncInfo& move : batch()) {
    // Suppose the batch has UIDs 4, 5 and 6, and the result maps 4 to 90 and 5 to 91. Without an
    // error, 6 is lost and all three are finished. With a refusal, 6 is refused. With any other
    // error, 6 is in no list and stays queued. In all cases 4 and 5 are moved.
    if (const auto uid = new_uids.find(storage::ParseUid(move.RemoteId)); uid != new_uids.end()) {
      moves.moved.push_back({move.MailId, move.MailboxDest, std::to_string(uid->second), result.target_uid_validity});
    } else if (refused) {
      moves.refused.push_back(move);
    } else if (!error) {
      moves.lost.push_back(move.MailId);
    }
    if (!error) moves.finished.push_back(move.LocalId);
  }
  // A UID validity of 0 means that the operation brought no mark for the next move.
  if (result.next_mark.uid_validity != 0) moves.next = {next, result.next_mark};
  const std::string& target = batch().front().MailboxDest;
  // 0 when the target is not among the mailboxes read by DoPrepare; nothing can be compared then.
  const uint32_t known = uid_validities_.contains(target) ? uid_validities_.at(target) : 0;
  const bool rebuilt = !moves.moved.empty() && known != 0 && known != result.target_uid_validity;
  // The stored mails of the target no longer fit the server, or some were found in neither
  // mailbox, so the target is listed again.
  if (rebuilt || !moves.lost.empty()) RefreshLater(target);
  // Posted after errors too, or the new UIDs of the mails that did move would be forgotten.
  const bool posted = shared::PostTaskForResult(
      shared::QX_DB, [id = account().id, moves] { return StoreMoves(id, moves); },
      weak_.Bind([this, error, done](const std::optional<Moves>& stored) { DidStoreMoves(error, stored, done); }));
  if (!posted) done(MakeStorageError());
}

// Runs on QX_DB. Takes the outcome by value and returns it corrected: with the lost mails added,
// the next mark confirmed and the restored mails filled in.
std::optional<SyncUplinkLoopImap::Moves> SyncUplinkLoopImap::StoreMoves(int64_t account, Moves moves) {
  storage::AccountStorage* const storage = storage::GetAccountStorage(account);
  if (!storage) return std::nullopt;
  // Has to come before the transaction, which stores the lists that this call shortens.
  LoseMovesOfGoneMailboxes(storage, &moves);
  // A single lost mail holds back the rows of the whole batch, as DidStoreMoves has the mails
  // removed only after this commit.
  if (!moves.lost.empty()) moves.finished.clear();  // the mails go first
  // New ids, restored mails, finished rows and the next mark are committed together, so a break
  // leaves none of them half done.
  const bool stored = storage->ExecuteInTransaction([&] {
    return storage::SetMovedRemoteIds(storage, moves.moved) && storage::RestoreRefusedMoves(storage, moves.refused) &&
           storage->sync_provider()->RemoveSyncInfos(moves.finished) && MarkNextMove(storage, &moves.next);
  });
  if (!stored) return std::nullopt;
  for (const entity::SyncInfo& move : moves.refused) {
    entity::MailMetaPtr mail;
    // A mail that does not lie in the old mailbox after the restore is not published as restored.
    if (storage->mailmeta_provider()->GetMailMeta(move.MailId, &mail) && mail->Mailbox == move.Mailbox) {
      moves.restored.push_back(mail);
    }
  }
  return moves;
}

// Another client has renamed or deleted the mailbox in which the mail lies on the server.
void SyncUplinkLoopImap::LoseMovesOfGoneMailboxes(storage::AccountStorage* storage, Moves* moves) {
  const auto lose = [&](int64_t mail, const std::string& mailbox) {
    // For a moved mail its target is checked, for a refused one its source: the place where the
    // server should have it now.
    if (IsOnServer(storage, mailbox)) return false;
    moves->lost.push_back(mail);
    return true;
  };
  // The predicate also writes to `lost`, so each entry passes from one list to the other in a
  // single step.
  std::erase_if(moves->moved, [&](const storage::ServerPlace& place) { return lose(place.mail_id, place.mailbox); });
  std::erase_if(moves->refused, [&](const entity::SyncInfo& move) { return lose(move.MailId, move.Mailbox); });
}

// Resets one that has left the queue meanwhile, or was begun before.
bool SyncUplinkLoopImap::MarkNextMove(storage::AccountStorage* storage, std::optional<MarkedMove>* next) {
  // Having nothing to mark is a success; false would roll back the whole transaction of
  // StoreMoves.
  if (!*next) return true;
  // Both names refer into `next`, so what BeginMove writes to the mark reaches the caller.
  auto& [move, mark] = **next;
  Batch queued;
  if (!storage->sync_provider()->ReadByMail(move.MailId, &queued)) return false;
  // The queue may have changed while the server was at work, and a mark must not be stored for a
  // move that is gone.
  const bool waits = std::ranges::any_of(queued, [&](const entity::SyncInfo& each) { return IsSameMove(each, move); });
  bool begun = false;
  if (waits && !storage->sync_provider()->BeginMove(move, &mark.uid_validity, &mark.uid_next, &begun)) return false;
  // A move begun before may have reached the server, so it must not pass for untried.
  if (!waits || begun) next->reset();
  return true;
}

void SyncUplinkLoopImap::DidStoreMoves(const shared::ErrorPtr& error, const std::optional<Moves>& moves,
                                       const DoneCallback& done) {
  if (!moves) return done(MakeStorageError());  // the next attempt finds what this one has done
  // Set only after the commit: the mark is worth something only if the store has it as well.
  untried_ = moves->next;
  PublishMoves(*moves);
  // The batch is answered last, when the lost mails are gone. If removing them fails, that is
  // reported instead of the outcome of the move.
  RemoveLostMails(account().id, moves->lost, weak_.Bind([this, error, done](const shared::ErrorPtr& failure) {
    failure ? done(MakeStorageError()) : Answer(error, done);
  }));
}

// There may be thousands, and what the user deletes to make room must not wait for them. Any other trouble may pass.
void SyncUplinkLoopImap::DidUploadOldMail(const shared::ErrorPtr& error, bool refused, const DoneCallback& done) {
  constexpr int kMostFailures = 3;
  if (!error) failed_old_mails_ = 0;
  // Only a full mailbox is counted. The first two times the error is passed on, the third time the
  // mail goes back. Just a successful upload resets the count, so until then each further mail
  // goes back at its first such error.
  const bool has_no_room = mail::CodeOf(error) == mail::ErrorCode::MailboxFull && ++failed_old_mails_ >= kMostFailures;
  if (!refused && !has_no_room) return done(error);
  LOG(ERROR) << "An old mail goes back to its folder, error " << error;
  const bool posted = shared::PostTaskForResult(
      shared::QX_DB, [id = account().id, upload = batch().front()] { return RestoreOldMail(id, upload); },
      weak_.Bind([this, done](const std::optional<Moves>& restored) {
        if (!restored) return done(MakeStorageError());
        PublishMoves(*restored);
        // Success, since the row of the upload has left the queue together with the restore.
        done(nullptr);
      }));
  if (!posted) done(MakeStorageError());
}

// Runs on QX_DB. Puts the mail back by presenting its upload as a move that the server has
// refused, which lets RestoreRefusedMoves do the work.
std::optional<SyncUplinkLoopImap::Moves> SyncUplinkLoopImap::RestoreOldMail(int64_t account,
                                                                            const entity::SyncInfo& upload) {
  storage::AccountStorage* const storage = storage::GetAccountStorage(account);
  if (!storage) return std::nullopt;
  storage::SyncProvider* const queue = storage->sync_provider();
  storage::MailMetaProvider* const mails = storage->mailmeta_provider();
  Moves moves;
  const auto restore = [&] {
    Batch queued;
    entity::MailMetas mail;
    if (!queue->ReadByMail(upload.MailId, &queued) || !mails->GetMailMetasByIds({upload.MailId}, &mail)) return false;
    if (mail.empty()) {  // deleted meanwhile: the server has nothing of it
      for (const entity::SyncInfo& change : queued) moves.finished.push_back(change.LocalId);
      return queue->RemoveSyncInfos(moves.finished);
    }
    // The user may have moved it on meanwhile.
    const auto next = std::ranges::find_if(queued, entity::IsLeaving);
    entity::SyncInfo move = upload;
    // The upload holds the old folder as its destination, so it becomes the source of the
    // pretended move.
    move.Mailbox = queue->GetPresentMailbox(upload.MailboxDest);
    // The target is where the upload had put the mail. If it went from L to S and the user then
    // moved it to T, the waiting move leaves S, so the pretended move is L to S and not L to T.
    move.MailboxDest = next == queued.end() ? mail[0]->Mailbox : next->Mailbox;
    move.RemoteId = entity::kIdOnItsWay;
    // The queue is read again afterwards, because the next step depends on which changes are left
    // after the restore.
    if (!queue->RemoveSyncInfos({upload.LocalId}) || !storage::RestoreRefusedMoves(storage, {move}) ||
        !queue->ReadByMail(upload.MailId, &queued)) {
      return false;
    }
    const bool moves_on = std::ranges::any_of(queued, entity::IsLeaving);
    // With no move left the mail stays in its old folder and is marked as lost to the server.
    // Otherwise its id is left for the waiting move. The rows are read last, so that they show the
    // new state.
    return (moves_on || mails->SetRemoteId(upload.MailId, entity::kIdLost)) &&
           mails->GetMailMetasByIds({upload.MailId}, &moves.restored);
  };
  // The restored mails are handed out only if the transaction was committed.
  return storage->ExecuteInTransaction(restore) ? std::optional(moves) : std::nullopt;
}

// To be called only after the commit, so that the cache never runs ahead of the store. After
// RestoreOldMail the list of moved mails is empty.
void SyncUplinkLoopImap::PublishMoves(const Moves& moves) {
  cache::TakeRemoteIds(account().id, moves.moved);
  PublishRestoredMails(account().id, moves.restored);
}

}  // namespace qx
