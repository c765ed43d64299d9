/*
 * Sends the queued changes of an IMAP account to the server, batch by batch. DoPrepare reads the
 * UID validity of the mailboxes, and MakeOperation joins it with the UIDs of the batch into a
 * request for flags or moves. Replies end in Answer, which lists the mailbox anew when its
 * validity has changed. Moves take a longer way: their new ids and refusals are stored on QX_DB
 * before the caches learn of them and the batch is answered.
 */
#include "quorvane/flow/sync_uplink_loop_imap.h"

#include <algorithm>
#include <charconv>

#include "platform/base/log.h"
#include "protocol/base/error_code.h"
#include "protocol/base/operation_manager.h"
#include "quorvane/account/session_info.h"
#include "quorvane/cache/cache_manager.h"
#include "quorvane/cache/mail_list_cache.h"
#include "quorvane/flow/flow_scheduler.h"
#include "quorvane/flow/save_draft_flow.h"
#include "qx/cache/mail_cache_util.h"
#include "qx/cache/mailbox_cache_util.h"
#include "qx/service/mail_list_service.h"
#include "qx/util/mail_util.h"
#include "qx/util/mailbox_util.h"
#include "shared/thread_manager.h"
#include "storage/account/account_storage.h"
#include "storage/app/main_storage.h"
#include "storage/mail/mail_meta_provider.h"
#include "storage/mail/mailbox_provider.h"

namespace qx {
namespace {

constexpr const char* kName = "qx::SyncUplinkLoopImap";

// The whole text must be a number: "42" gives 42, while "-1", "12a" and an empty text give 0. A
// number too large for 32 bits leaves uid at 0 as well.
uint32_t UidOf(const entity::SyncInfo& change) {  // 0: none
  const char* const end = change.RemoteId.data() + change.RemoteId.size();
  uint32_t uid = 0;
  return std::from_chars(change.RemoteId.data(), end, uid).ptr == end ? uid : 0;
}

}  // namespace

// Needs an error that is not null. Refusals concern the change itself, and DidMoveMails takes back
// the moves that meet one. Codes of the network category that are not listed count as an
// unreachable server.
SyncUplinkLoop::Verdict SyncUplinkLoopImap::Judge(const shared::ErrorPtr& error) const {
  if (error->category == shared::Error::kDatabase) return Verdict::kRefused;
  if (error->category != shared::Error::kNet) return Verdict::kFailed;
  switch (mail::CodeOf(error)) {
    case mail::ErrorCode::NonExistantFolder:
    case mail::ErrorCode::Append:
    case mail::ErrorCode::Copy:
    case mail::ErrorCode::Expunge:
    case mail::ErrorCode::Store:
      return Verdict::kRefused;
    case mail::ErrorCode::Parse:
    case mail::ErrorCode::Fetch:
    case mail::ErrorCode::Search:
    case mail::ErrorCode::File:
    case mail::ErrorCode::Memory:
      return Verdict::kFailed;
    default:
      return Verdict::kUnreachable;
  }
}

std::optional<SyncUplinkLoopImap::UidValidities> SyncUplinkLoopImap::ReadUidValidities(int64_t account) {
  entity::Mailboxes mailboxes;
  storage::MailboxProvider* const provider = storage::GetMailboxProvider(account);
  // No value means that the read failed, which differs from an account without mailboxes: that one
  // gives an empty map and still counts as ready.
  if (!provider || !provider->ReadMailboxes(&mailboxes)) return std::nullopt;
  UidValidities values;
  for (const entity::Mailbox& mailbox : mailboxes) values[mailbox.Id] = mailbox.UidValid;
  return values;
}

// The values are read before the batch is taken. When a mailbox gets a new one in between, old ids go out with the old
// value, and the server refuses them; the other way round they would hit other mails.
void SyncUplinkLoopImap::DoPrepare(std::function<void(bool ready)> ready) {
  const bool posted = shared::PostTaskForResult(
      shared::QX_DB, [id = account().id] { return ReadUidValidities(id); },
      weak_.Bind([this, ready](std::optional<UidValidities> values) {
        const bool read = values.has_value();
        // After a failed read the earlier values stay, but ready gets false.
        if (read) uid_validities_ = std::move(*values);
        ready(read);
      }));
  // A task that was not posted brings no reply, so the answer has to be given here.
  if (!posted) ready(false);
}

// A null result means that done has already been called, so callers just return. The batch must
// not be empty, and its first change names the mailbox for all of them.
template <class Operation>
std::shared_ptr<Operation> SyncUplinkLoopImap::MakeOperation(const DoneCallback& done) {
  shared::IndexSet uids;
  for (const entity::SyncInfo& change : batch()) {
    // Changes without a UID cannot be addressed on the server and stay out of the request.
    if (const uint32_t uid = UidOf(change)) uids.AddIndex(uid);
  }
  const auto mailbox = uid_validities_.find(batch().front().Mailbox);
  const mail::SessionInfoPtr info = CreateReceivingSessionInfo(account().id);
  if (uids.IsEmpty() || mailbox == uid_validities_.end() || !info) {  // a folder that is gone took its mails along
    // With a session at hand this counts as success, because nothing is left that the server could
    // be asked to do.
    done(info ? nullptr : MakeNoAccountError(kName));
    return nullptr;
  }
  auto operation = std::make_shared<Operation>(info, priority());
  // The UIDs mean something just together with this validity, so the two travel in one operation.
  operation->SetFolder(mailbox->first, mailbox->second);
  operation->SetIndexes(uids);
  return operation;
}

void SyncUplinkLoopImap::Answer(const shared::ErrorPtr& error, const DoneCallback& done) {
  constexpr int kMostRebuilt = 3;  // some servers give a new value each time
  if (!error) rebuilt_ = 0;
  // Three changes of validity in a row each lead to a new listing, the fourth does not; a success
  // in between sets the count back to 0.
  if (mail::CodeOf(error) == mail::ErrorCode::UidValidityChanged && ++rebuilt_ <= kMostRebuilt) {
    // The listing gives the mails and their changes the new ids.
    const entity::Mailbox mailbox = cache::GetMailboxById(account().id, batch().front().Mailbox);
    ListNewMails(mailbox, {}, kAllMails, 2,
                 weak_.Bind([this](const shared::ErrorPtr& error, const entity::MailMetas&, const ListMailResult&) {
                   // The loop starts again once the listing has succeeded. By then the current
                   // batch has been answered with its error, since done below does not wait for
                   // the listing.
                   if (!error) Start({});
                 }));
  }
  done(error);
}

void SyncUplinkLoopImap::StoreFlag(uint32_t flag, bool set, DoneCallback done) {
  const auto operation = MakeOperation<mail::IMAPStoreFlagsOperation>(done);
  if (!operation) return;
  operation->SetFlags(flag);
  operation->SetStoreKind(set ? mail::StoreKind::Add : mail::StoreKind::Remove);
  operation->SetCallback(
      weak_.Bind([this, done](const shared::ErrorPtr& error, mail::Nothing) { Answer(error, done); }));
  mail::GetIMAPOperationManager()->Add(operation);
}

void SyncUplinkLoopImap::DoMoveMails(const std::string& target, DoneCallback done) {
  constexpr int kOnlyHere = 4;  // entity::Mailbox::SyncState
  // Checked before an operation is built, so no mail is sent towards a folder that exists just
  // here.
  if (cache::GetMailboxById(account().id, target).SyncState == kOnlyHere) {
    return done(shared::MakeLogicError(0, kName, "The server does not have the target folder yet."));
  }
  const auto operation = MakeOperation<mail::IMAPMessagesOperation>(done);
  if (!operation) return;
  operation->SetOperationKind(mail::MessagesKind::Move);
  operation->SetDestination(target);
  operation->SetCallback(weak_.Bind([this, done](const shared::ErrorPtr& error, const mail::MovedResult& result) {
    DidMoveMails(error, result, done);
  }));
  mail::GetIMAPOperationManager()->Add(operation);
}

// Sorts the batch by what became of each mail, as a move can succeed in part. Say UIDs 10, 11 and
// 12 were sent and the reply is a refusal that maps 10 to 50: the first is stored with id 50, and
// the other two are taken back.
void SyncUplinkLoopImap::DidMoveMails(const shared::ErrorPtr& error, const mail::MovedResult& result,
                                      const DoneCallback& done) {
  const std::map<uint32_t, uint32_t> new_uids(result.uids.begin(), result.uids.end());
  const bool refused = error && Judge(error) == Verdict::kRefused;
  Moves moves;
  for (const entity::SyncInfo& move : batch()) {
    if (const auto uid = new_uids.find(UidOf(move)); uid != new_uids.end()) {
      moves.moved.push_back({move.MailId, move.MailboxDest, std::to_string(uid->second), result.target_uid_validity});
    } else if (refused) {
      moves.refused.push_back(move);
    } else if (!error) {
      // The move succeeded but the reply names no new UID, so the target folder has to be listed
      // to find it.
      RefreshLater(move.MailboxDest);
    }
  }
  // Without new ids or refusals there is nothing to store; an unreachable server ends up here and
  // leaves the moves as they are.
  if (moves.moved.empty() && moves.refused.empty()) return Answer(error, done);
  const bool posted = shared::PostTaskForResult(
      shared::QX_DB, [id = account().id, moves] { return StoreMoves(id, moves); },
      weak_.Bind([this, error, moves, done](const StoredMoves& result) {
        // Repeated, the moves do nothing more on the server, and the listing of the target finds the ids.
        if (!result.stored) return done(shared::MakeLogicError(0, kName, "Moved mails cannot be stored."));
        PublishMoves(moves, result.restored);
        // The error of the server is passed on even when storing worked, so a partly refused batch
        // is still reported as refused.
        Answer(error, done);
      }));
  if (!posted) done(shared::MakeLogicError(0, kName, "The client ends."));
}

SyncUplinkLoopImap::StoredMoves SyncUplinkLoopImap::StoreMoves(int64_t account, const Moves& moves) {
  storage::AccountStorage* const storage = storage::GetAccountStorage(account);
  StoredMoves result;
  // Both updates share a transaction: if taking back the refused moves fails, the new ids are not
  // kept either.
  result.stored = storage && storage->ExecuteInTransaction([&] {
    return storage::SetMovedRemoteIds(storage, moves.moved) && storage::RestoreRefusedMoves(storage, moves.refused);
  });
  if (!result.stored) return result;
  for (const entity::SyncInfo& move : moves.refused) {
    entity::MailMetaPtr mail;
    // The mail is read again after the transaction, and counts as restored just when it lies in
    // its source folder. One that is in another folder by now is not published as returned.
    if (storage->mailmeta_provider()->GetMailMeta(move.MailId, &mail) && mail->Mailbox == move.Mailbox) {
      result.restored.push_back(mail);
    }
  }
  return result;
}

// Runs after StoreMoves has succeeded. New ids reach the caches first and the queue gets the
// refused moves next, before lists and unread counts are refreshed for the mails that came back.
void SyncUplinkLoopImap::PublishMoves(const Moves& moves, const entity::MailMetas& restored) {
  cache::TakeRemoteIds(account().id, moves.moved);
  GetChanges()->Restore(moves.refused);
  if (restored.empty()) return;
  // The list cache may be missing when the account has gone; the metas are replaced before the
  // move is announced.
  if (cache::MailListCache* const cache = cache::GetMailListCache(account().id)) {
    for (const entity::MailMetaPtr& mail : restored) cache->UpdateMail(mail);
  }
  MailUtil::HandleMovedMails(account().id, restored);
  MailboxUtil::GetMailboxUnreads(account().id);
}

void SyncUplinkLoopImap::DoSaveDrafts(DoneCallback done) {
  // The flow is given the first mail of the batch and no other. It reports straight to done,
  // without passing through Answer.
  const auto flow = std::make_shared<SaveDraftFlowIMAP>(account().id, batch().front().MailId, priority());
  flow->SetCallback(std::move(done));
  flow->Run();
}

}  // namespace qx
