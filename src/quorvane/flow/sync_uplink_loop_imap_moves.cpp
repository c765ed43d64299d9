// How the loop of an IMAP account replays moves: each once, wherever an attempt was broken off.
#include <algorithm>
#include <set>

#include "protocol/base/operation_manager.h"
#include "quorvane/cache/cache_manager.h"
#include "quorvane/cache/mail_list_cache.h"
#include "quorvane/flow/sync_uplink_loop_imap.h"
#include "quorvane/flow/vanished_mails.h"
#include "qx/cache/mail_cache_util.h"
#include "qx/cache/mailbox_cache_util.h"
#include "qx/util/mail_util.h"
#include "qx/util/mailbox_util.h"
#include "shared/thread_manager.h"
#include "storage/account/account_storage.h"
#include "storage/app/main_storage.h"
#include "storage/mail/mail_meta_provider.h"
#include "storage/mail/sync_provider.h"

namespace qx {
namespace {

// Not an error of the database, which would be final.
shared::ErrorPtr MakeStorageError() {
  // As a logic error and not a database error it leaves the moves queued, so a later attempt can
  // take them up.
  return shared::MakeLogicError(0, "qx::SyncUplinkLoopImap", "Moves cannot be stored now.");
}

// Which message of a mailbox is which mail. For a mail that is still to come there a listing has only supposed it.
struct Claims {
  // Numbers in the mailbox that belong to mails which no queued move is bringing there.
  shared::IndexSet taken;
  std::map<int64_t, uint32_t> supposed;  // by mail
};

// Takes the queued changes in the order ReadAll gives them, because a mail's number counts as
// supposed only after its move into the mailbox. Example for mailbox A: mail 7 leaves A as number
// 12, moves back, then is marked read in A as number 15. 12 is taken, 15 is supposed for mail 7.
bool ReadClaims(storage::AccountStorage* storage, const std::string& mailbox, Claims* claims) {
  std::vector<entity::SyncInfo> changes;
  std::vector<storage::UidEntry> rows;
  if (!storage->sync_provider()->ReadAll(&changes) || !storage->mailmeta_provider()->GetUidMap(mailbox, true, &rows)) {
    return false;
  }
  std::set<int64_t> arriving;
  for (const entity::SyncInfo& change : changes) {
    const uint32_t uid = change.Mailbox == mailbox ? storage::ParseUid(change.RemoteId) : 0;
    if (uid != 0 && arriving.contains(change.MailId)) claims->supposed.emplace(change.MailId, uid);
    if (uid != 0 && !arriving.contains(change.MailId)) claims->taken.AddIndex(uid);
    if (change.Type == storage::kMoveMail && change.MailboxDest == mailbox) arriving.insert(change.MailId);
  }
  // By now the set of arriving mails is complete. emplace keeps a number that a queued change has
  // already given, so the row only fills a gap.
  for (const storage::UidEntry& row : rows) {
    if (arriving.contains(row.mail_id)) claims->supposed.emplace(row.mail_id, static_cast<uint32_t>(row.uid));
    if (!arriving.contains(row.mail_id)) claims->taken.AddIndex(row.uid);
  }
  return true;
}

}  // namespace

// Works in four steps: ask the server for the mark of the target folder, record the attempt on the
// database thread, let the server move, then store and publish the outcome. A failure before the
// third step means that nothing was moved on the server by this attempt.
void SyncUplinkLoopImap::DoMoveMails(const std::string& target, DoneCallback done) {
  constexpr int kOnlyHere = 4;  // entity::Mailbox::SyncState
  if (cache::GetMailboxById(account().id, target).SyncState == kOnlyHere) {
    return done(shared::MakeLogicError(0, "qx::SyncUplinkLoopImap", "The server does not have the target folder yet."));
  }
  // An empty result without an error makes DidMoveMails count the whole batch as lost, which is
  // what a vanished source mailbox means.
  if (IsMailboxGone()) return DidMoveMails(nullptr, {}, done);
  const auto operation = MakeOperation<mail::IMAPFolderMarkOperation>(done);
  if (!operation) return;
  operation->SetDestination(target);
  operation->SetCallback(weak_.Bind([this, done](const shared::ErrorPtr& error, const mail::FolderMark& mark) {
    // Goes through DidMoveMails, too, since a refusal must put the mails back into their old
    // mailbox.
    if (error) return DidMoveMails(error, {}, done);
    const bool posted = shared::PostTaskForResult(
        shared::QX_DB, [id = account().id, moves = batch(), mark] { return BeginMoves(id, moves, mark); },
        weak_.Bind([this, done](const std::optional<Attempt>& attempt) { DidBeginMoves(attempt, done); }));
    if (!posted) done(MakeStorageError());
  }));
  mail::GetIMAPOperationManager()->Add(operation);
}

// Runs on the database thread. The batch must not be empty, and the claims are read for the
// destination of its first move alone. If one move cannot be begun, the whole attempt is given up
// and the server is not asked to move anything.
std::optional<SyncUplinkLoopImap::Attempt> SyncUplinkLoopImap::BeginMoves(int64_t account, const Batch& moves,
                                                                          const mail::FolderMark& mark) {
  storage::AccountStorage* const storage = storage::GetAccountStorage(account);
  Claims claims;
  if (!storage || !ReadClaims(storage, moves.front().MailboxDest, &claims)) return std::nullopt;
  Attempt attempt{.taken = std::move(claims.taken)};
  const auto begin = [&](const entity::SyncInfo& move) {
    // Each message has its own copy of the mark, because BeginMove gets pointers into it and may
    // set other values for each move.
    mail::MovingMessage message{.uid = storage::ParseUid(move.RemoteId), .mark = mark};
    if (!storage->sync_provider()->BeginMove(move, &message.mark.uid_validity, &message.mark.uid_next,
                                             &message.tried)) {
      return false;
    }
    // A mail without a row is no failure: its message goes on without message id, date and size.
    if (entity::MailMetaPtr mail;
        storage->mailmeta_provider()->GetMailMeta(move.MailId, &mail, storage::RowScope::kAll)) {
      message.message_id = mail->MessageId;
      message.internal_date = mail->ReceivedDate;
      message.size = static_cast<uint64_t>(mail->Size);
    }
    // The lookup gives 0 for a mail without a supposed number, and 0 is no number of a message.
    message.supposed_uid = claims.supposed[move.MailId];
    if (message.uid != 0) attempt.messages.push_back(std::move(message));
    return true;
  };
  if (!storage->ExecuteInTransaction([&] { return std::ranges::all_of(moves, begin); })) return std::nullopt;
  return attempt;
}

void SyncUplinkLoopImap::DidBeginMoves(const std::optional<Attempt>& attempt, const DoneCallback& done) {
  if (!attempt) return done(MakeStorageError());
  const auto operation = MakeOperation<mail::IMAPMoveOperation>(done);
  if (!operation) return;
  operation->SetMessages(attempt->messages);
  operation->SetDestination(batch().front().MailboxDest, attempt->taken);
  operation->SetCallback(weak_.Bind([this, done](const shared::ErrorPtr& error, const mail::MovedResult& result) {
    DidMoveMails(error, result, done);
  }));
  mail::GetIMAPOperationManager()->Add(operation);
}

// Sorts each move by what the server told. Say the batch has numbers 5, 6 and 7 and the result
// maps only 5 to 41. 5 is moved, whatever the error. 6 and 7 are refused if the error is a refusal
// and lost if there is none; after another error they are in no list and stay queued.
void SyncUplinkLoopImap::DidMoveMails(const shared::ErrorPtr& error, const mail::MovedResult& result,
                                      const DoneCallback& done) {
  const std::map<uint32_t, uint32_t> new_uids(result.uids.begin(), result.uids.end());
  const bool refused = error && Judge(error) == Verdict::kRefused;
  Moves moves;
  for (const entity::SyncInfo& move : batch()) {
    if (const auto uid = new_uids.find(storage::ParseUid(move.RemoteId)); uid != new_uids.end()) {
      moves.moved.push_back({move.MailId, move.MailboxDest, std::to_string(uid->second), result.target_uid_validity});
    } else if (refused) {
      moves.refused.push_back(move);
    } else if (!error) {
      moves.lost.push_back(move.MailId);
    }
  }
  const std::string& target = batch().front().MailboxDest;
  // 0 stands for a target whose validity is not stored; such a target cannot be found rebuilt.
  const uint32_t known = uid_validities_.contains(target) ? uid_validities_.at(target) : 0;
  // Looks at the result's validity only if a mail was moved, since an early answer comes with an
  // empty result. With 3 known and 4 told, the stored listing of the target is out of date.
  const bool rebuilt = !moves.moved.empty() && known != 0 && known != result.target_uid_validity;
  if (rebuilt || !moves.lost.empty()) RefreshLater(target);
  const bool posted = shared::PostTaskForResult(
      shared::QX_DB, [id = account().id, moves] { return StoreMoves(id, moves); },
      weak_.Bind([this, error, moves, done](const StoredMoves& result) {
        if (!result.stored) return done(MakeStorageError());  // the next attempt finds what this one has done
        PublishMoves(moves, result.restored);
        RemoveLostMails(moves.lost, result.vanished, error, done);
      }));
  if (!posted) done(MakeStorageError());
}

// Ids, refusals and losses are stored in one transaction, and the first step that fails ends it.
SyncUplinkLoopImap::StoredMoves SyncUplinkLoopImap::StoreMoves(int64_t account, const Moves& moves) {
  storage::AccountStorage* const storage = storage::GetAccountStorage(account);
  StoredMoves result;
  // Of an imported mail this may be the only copy that there ever was.
  const auto keep_imported = [&](int64_t id) {
    constexpr int kLastOfServer = 1;  // of MailMeta::Imported
    entity::MailMetas mail;
    // Only a failed read stops the work. A mail that has no row any more still counts as vanished.
    if (!storage->mailmeta_provider()->GetMailMetasByIds({id}, &mail)) return false;
    if (!mail.empty() && mail[0]->Imported > kLastOfServer) return storage->mailmeta_provider()->SetAsBackup({id});
    result.vanished.push_back(id);
    return true;
  };
  result.stored = storage && storage->ExecuteInTransaction([&] {
    return storage::SetMovedRemoteIds(storage, moves.moved) && storage::RestoreRefusedMoves(storage, moves.refused) &&
           std::ranges::all_of(moves.lost, keep_imported);
  });
  // vanished may hold mails even now, so the caller must look at stored first.
  if (!result.stored) return result;
  for (const entity::SyncInfo& move : moves.refused) {
    entity::MailMetaPtr mail;
    // A later change may have put the mail elsewhere; then it is not shown as restored.
    if (storage->mailmeta_provider()->GetMailMeta(move.MailId, &mail) && mail->Mailbox == move.Mailbox) {
      result.restored.push_back(mail);
    }
  }
  return result;
}

void SyncUplinkLoopImap::PublishMoves(const Moves& moves, const entity::MailMetas& restored) {
  cache::TakeRemoteIds(account().id, moves.moved);
  GetChanges()->Restore(moves.refused);
  if (restored.empty()) return;
  // The list cache changes before the move is announced, so that whoever hears of it finds the
  // mails in their old mailbox.
  if (cache::MailListCache* const cache = cache::GetMailListCache(account().id)) {
    for (const entity::MailMetaPtr& mail : restored) cache->UpdateMail(mail);
  }
  MailUtil::HandleMovedMails(account().id, restored);
  MailboxUtil::GetMailboxUnreads(account().id);
}

// Another client has deleted them, or moved them to where a listing finds them. No id will ever come for their rows.
void SyncUplinkLoopImap::RemoveLostMails(const std::vector<int64_t>& mails, const std::vector<int64_t>& vanished,
                                         const shared::ErrorPtr& error, const DoneCallback& done) {
  // vanished leaves out the imported mails that became backups, while mails holds all that were
  // lost, as the queued changes of both have no target any more. They are dropped only after the
  // removal has succeeded.
  RemoveVanishedMails(account().id, vanished, weak_.Bind([this, mails, error, done](const shared::ErrorPtr& failure) {
    if (failure) return done(MakeStorageError());
    GetChanges()->DropMails(mails);
    Answer(error, done);
  }));
}

}  // namespace qx
