/*
 * Replays the queued flag changes, deletions and draft uploads of one account on its IMAP server.
 * DoPrepare reads the UID validity of each stored mailbox into uid_validities_, and operations
 * built by MakeOperation take theirs from that map, so it has to be filled before a batch runs.
 * Store reads run on QX_DB and come back through weak callbacks; the server's answers pass through
 * Answer to the callback of the batch. Judge sorts errors into verdicts, and marked_ keeps which
 * messages the last flag operation found.
 */
#include "engine/imap/sync_uplink_loop_imap.h"

#include "engine/folders/folder_service.h"
#include "engine/frame/flow_scheduler.h"
#include "engine/imap/save_draft_flow_imap.h"
#include "engine/listing/mail_list_service.h"
#include "model/lookup/mailbox_cache_util.h"
#include "model/lookup/session_info.h"
#include "platform/base/log.h"
#include "protocol/base/error_code.h"
#include "protocol/base/operation_manager.h"
#include "shared/thread_manager.h"
#include "storage/app/main_storage.h"
#include "storage/mail/account_storage.h"
#include "storage/mail/mail_meta_provider.h"
#include "storage/mail/mailbox_provider.h"

namespace qx {
namespace {

constexpr const char* kName = "qx::SyncUplinkLoopImap";

// On QX_DB. A mail that still waited for its UID would be taken for one that the server has lost, and be removed. The
// copy of a sent mail is safe from that, and is tried again.
void MarkAsNotUploaded(int64_t account, int64_t mail_id) {
  storage::MailMetaProvider* const provider = storage::GetMailMetaProvider(account);
  entity::MailMetaPtr mail;
  // A mail that has got a real id meanwhile no longer carries kIdOnItsWay and is left alone.
  if (provider && provider->GetMailMeta(mail_id, &mail, storage::RowScope::kAll) &&
      mail->RemoteId == entity::kIdOnItsWay && mail->SentId.empty()) {
    provider->SetRemoteId(mail_id, entity::kToBeUploaded);
  }
}

}  // namespace

// The error must not be null. Errors of the database count as refused, those of neither database
// nor network as failed; only network errors are told apart by their code.
SyncUplinkLoop::Verdict SyncUplinkLoopImap::Judge(const shared::ErrorPtr& error) const {
  if (error->category == shared::Error::kDatabase) return Verdict::kRefused;
  if (error->category != shared::Error::kNet) return Verdict::kFailed;
  switch (mail::CodeOf(error)) {
    case mail::ErrorCode::NonExistantFolder:
    case mail::ErrorCode::Copy:
      // The first such error of a change asks for fresh folders, a second one is final. With
      // change 7 in front and updated_for_ at 0 the verdict is kOutdated; once DoUpdateFolders has
      // stored 7, the same error gives kRefused. Without this the same change could ask for a
      // listing again and again.
      return batch().empty() || updated_for_ == batch().front().LocalId ? Verdict::kRefused : Verdict::kOutdated;
    case mail::ErrorCode::Append:
    case mail::ErrorCode::Expunge:
    case mail::ErrorCode::Store:
      return Verdict::kRefused;
    case mail::ErrorCode::Parse:
    case mail::ErrorCode::Fetch:
    case mail::ErrorCode::Search:
    case mail::ErrorCode::File:
    case mail::ErrorCode::Memory:
    case mail::ErrorCode::System:
    case mail::ErrorCode::MailboxFull:
      return Verdict::kFailed;
    // UidValidityChanged ends up here too; Answer has already reacted to it by listing the
    // mailbox.
    default:
      return Verdict::kUnreachable;
  }
}

// Runs on QX_DB. An empty result means that the store could not be read, which differs from an
// account without mailboxes.
std::optional<SyncUplinkLoopImap::Folders> SyncUplinkLoopImap::ReadFolders(int64_t account) {
  entity::Mailboxes mailboxes;
  std::vector<storage::BegunFolderChange> begun;
  storage::MailboxProvider* const provider = storage::GetMailboxProvider(account);
  if (!provider || !provider->ReadMailboxes(&mailboxes) || !provider->GetBegunFolderChanges(&begun)) {
    return std::nullopt;
  }
  // A folder change that was begun and has not ended leaves open which name the server knows.
  Folders folders{.are_uncertain = !begun.empty()};
  for (const entity::Mailbox& mailbox : mailboxes) folders.uid_validities[mailbox.Id] = mailbox.UidValid;
  return folders;
}

// The values are read before the batch is taken. When a mailbox gets a new one in between, old ids go out with the old
// value, and the server refuses them; the other way round they would hit other mails.
void SyncUplinkLoopImap::DoPrepare(std::function<void(bool ready)> ready) {
  const bool posted = shared::PostTaskForResult(
      shared::QX_DB, [id = account().id] { return ReadFolders(id); },
      weak_.Bind([this, ready](const std::optional<Folders>& folders) {
        // SettleFolders takes over `ready` and comes back to DoPrepare after a listing, so nothing
        // may be answered here.
        if (folders && folders->are_uncertain) return SettleFolders(ready);
        if (folders) uid_validities_ = folders->uid_validities;
        ready(folders.has_value());
      }));
  if (!posted) ready(false);
}

// Needs a batch that is not empty. The change is noted before the listing starts, so that Judge
// recognizes it when it fails again.
void SyncUplinkLoopImap::DoUpdateFolders(std::function<void(bool ready)> ready) {
  updated_for_ = batch().front().LocalId;
  SettleFolders(ready);
}

// The server may have renamed or deleted a folder without an answer. It would refuse the changes of its mails for good.
void SyncUplinkLoopImap::SettleFolders(const std::function<void(bool ready)>& ready) {
  SyncImapFolders(account().id, priority(),
                  weak_.Bind([this, ready](int64_t, const entity::Mailboxes&, const shared::ErrorPtr& error) {
                    // The listing has changed the store, not uid_validities_, so the values are
                    // read again before `ready` hears of success.
                    if (!error) return DoPrepare(ready);
                    RetryLater(error);
                    ready(false);
                  }));
}

mail::SessionInfoPtr SyncUplinkLoopImap::GetSessionInfo(const DoneCallback& done) const {
  const mail::SessionInfoPtr info = CreateReceivingSessionInfo(account().id);
  if (!info) done(MakeNoAccountError(kName));
  return info;
}

// Reacts to a changed UID validity, then passes the error on. `done` is called at once and does
// not wait for the listing.
void SyncUplinkLoopImap::Answer(const shared::ErrorPtr& error, const DoneCallback& done) {
  constexpr int kMostRebuilt = 3;  // some servers give a new value each time
  if (!error) rebuilt_ = 0;
  // Thanks to the order of the conditions only this error is counted. The first three since the
  // last success each start a listing; the fourth makes rebuilt_ 4 and is just reported.
  if (mail::CodeOf(error) == mail::ErrorCode::UidValidityChanged && ++rebuilt_ <= kMostRebuilt) {
    // The listing gives the mails and their changes the new ids.
    const entity::Mailbox mailbox = cache::GetMailboxById(account().id, batch().front().Mailbox);
    ListNewMails(mailbox, {}, kAllMails, 2,
                 weak_.Bind([this](const shared::ErrorPtr& error, const entity::MailMetas&, const ListMailResult&) {
                   if (!error) Start({});
                 }));
  }
  done(error);
}

// Takes two steps: what the store knows of the mails is read on QX_DB, then their messages are
// flagged as deleted, with that knowledge given to the operation.
void SyncUplinkLoopImap::DoDeleteMails(DoneCallback done) {
  const auto remove = [this, done](const std::optional<KnownMessages>& known) {
    if (!known) return done(shared::MakeLogicError(0, kName, "The mails cannot be read now."));
    shared::IndexSet uids;
    // The UIDs come from the known messages, not from the batch, so a deletion without a stored
    // mail never reaches the server.
    for (const auto& [uid, message] : *known) uids.AddIndex(uid);
    StoreFlagOf(uids, mail::kDeleted, true, *known, done);
  };
  const bool posted = shared::PostTaskForResult(
      shared::QX_DB, [id = account().id, changes = batch()] { return ReadKnownMessages(id, changes); },
      weak_.Bind(remove));
  if (!posted) done(MakeNoAccountError(kName));
}

std::optional<SyncUplinkLoopImap::KnownMessages> SyncUplinkLoopImap::ReadKnownMessages(int64_t account,
                                                                                       const Batch& changes) {
  storage::MailMetaProvider* const provider = storage::GetMailMetaProvider(account);
  KnownMessages known;
  for (const entity::SyncInfo& change : changes) {
    const uint32_t uid = storage::ParseUid(change.RemoteId);
    entity::MailMetas mail;
    // One failed read gives up the whole batch, so that a mail which merely could not be read is
    // not taken for one without a row.
    if (!provider || !provider->GetMailMetasByIds({change.MailId}, &mail, storage::RowScope::kAll)) return std::nullopt;
    if (mail.empty()) LOG(ERROR) << "Mail " << change.MailId << " is not here any more. Its deletion is dropped.";
    if (mail.empty() || uid == 0) continue;
    known[uid] = mail::KnownMessage::Of(*mail[0]);
  }
  return known;
}

void SyncUplinkLoopImap::StoreFlag(uint32_t flag, bool set, const DoneCallback& done) {
  shared::IndexSet uids;
  for (const entity::SyncInfo& change : batch()) {
    if (const uint32_t uid = storage::ParseUid(change.RemoteId)) uids.AddIndex(uid);
  }
  StoreFlagOf(uids, flag, set, {}, done);
}

void SyncUplinkLoopImap::StoreFlagOf(const shared::IndexSet& uids, uint32_t flag, bool set, KnownMessages known,
                                     const DoneCallback& done) {
  // Cleared before the early returns, or HasArrived would answer from an earlier batch.
  marked_ = {};
  // Nothing to do counts as success. The check for the mailbox also has to come before
  // MakeOperation, which looks it up with at() and would throw.
  if (uids.IsEmpty() || IsMailboxGone()) return done(nullptr);
  const auto operation = MakeOperation<mail::IMAPStoreFlagsOperation>(done);
  // `done` has been called by GetSessionInfo already and must not be called twice.
  if (!operation) return;
  operation->SetIndexes(uids);
  operation->SetFlags(flag);
  operation->SetStoreKind(set ? mail::StoreKind::Add : mail::StoreKind::Remove);
  operation->SetKnownMessages(std::move(known));
  if (flag != mail::kDeleted) operation->SetAnswersFound();
  operation->SetCallback(weak_.Bind([this, done](const shared::ErrorPtr& error, const mail::UidResult& found) {
    // Has to be set before Answer, because HasArrived may be asked as soon as `done` runs.
    marked_ = found.uids;
    Answer(error, done);
  }));
  mail::GetIMAPOperationManager()->Add(operation);
}

bool SyncUplinkLoopImap::HasArrived(const entity::SyncInfo& mark) const {
  return marked_.ContainsIndex(storage::ParseUid(mark.RemoteId));
}

// Saves only the mail of the first change in the batch.
void SyncUplinkLoopImap::DoSaveDrafts(DoneCallback done) {
  const int64_t draft = batch().front().MailId;
  const auto flow = std::make_shared<SaveDraftFlowIMAP>(account().id, draft, priority());
  flow->SetCallback(weak_.Bind([this, draft, done](const shared::ErrorPtr& error) {
    // Judge calls errors of the database refused as well, but those say nothing about the server,
    // hence the check of the category.
    const bool refused = error && error->category == shared::Error::kNet && Judge(error) == Verdict::kRefused;
    // A destination marks the upload of an old mail, which goes back to its folder instead of
    // being marked for a later upload.
    if (!batch().front().MailboxDest.empty()) return DidUploadOldMail(error, refused, done);
    if (refused) shared::PostTaskToDb([id = account().id, draft] { MarkAsNotUploaded(id, draft); });
    done(error);
  }));
  flow->Run();
}

// Giving up a move may strand the changes that followed it: the next pass finds those.
void SyncUplinkLoopImap::DidReplayAll() {
  stranded_.Settle(weak_.Bind([this] { Start({}); }));
}

}  // namespace qx
