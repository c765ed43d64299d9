/*
 * Compares a stored mailbox with the server, writes the marks that differ and removes the mails
 * that are gone. The agreed status goes out with the request, and the answer is merged on the
 * database thread by TakeChanges, whose Outcome steers the later steps. Missing mails take a
 * detour through AskForMissing before DidRemoveMissing. The new status may be stored as agreed
 * only when no change of the user's interfered and nothing newer waits to be listed, since later
 * runs send it to the server as the known state.
 */
#include "engine/imap/sync_downlink_folder_flow_imap.h"

#include <algorithm>
#include <map>
#include <set>

#include "engine/frame/flow_manager.h"
#include "engine/imap/agreed_mailboxes.h"
#include "engine/imap/imap_uid_registry.h"
#include "engine/imap/rebind_mailbox_flow.h"
#include "engine/listing/mail_list_service.h"
#include "engine/server_ids/mail_marks.h"
#include "engine/server_ids/vanished_mails.h"
#include "engine/uplink/moved_marks.h"
#include "model/lookup/listable_mailbox.h"
#include "model/lookup/session_info.h"
#include "platform/base/log.h"
#include "protocol/imap/imap_operations.h"
#include "shared/thread_manager.h"
#include "storage/app/main_storage.h"
#include "storage/mail/account_storage.h"
#include "storage/mail/sync_cache.h"
#include "storage/mail/sync_provider.h"

namespace qx {
namespace {

constexpr const char* kName = "qx::SyncDownlinkFolderFlowIMAP";

shared::ErrorPtr MakeStoreError(const char* text) {
  return shared::MakeDatabaseError(0, kName, text);
}

shared::IndexSet CollectUids(const std::vector<storage::UidEntry>& entries) {
  shared::IndexSet uids;
  for (const storage::UidEntry& entry : entries) uids.AddIndex(entry.uid);
  return uids;
}

// Gives the UIDs of mails that a queued change takes out of this mailbox. 0 marks the changes to
// be skipped: other kinds, other mailboxes, or an id that holds no UID.
shared::IndexSet CollectLeavingUids(const std::string& mailbox, const std::vector<entity::SyncInfo>& changes) {
  std::vector<storage::UidEntry> leaving;
  for (const entity::SyncInfo& change : changes) {
    const uint32_t uid =
        entity::IsLeaving(change) && change.Mailbox == mailbox ? storage::ParseUid(change.RemoteId) : 0;
    if (uid != 0) leaving.push_back({uid, change.MailId});
  }
  std::ranges::sort(leaving, {}, &storage::UidEntry::uid);  // which a set of ranges takes much faster
  return CollectUids(leaving);
}

// The marks that the server has of stored mails, where they differ from those here.
bool FindOtherMarks(storage::MailMetaProvider* mails, const std::string& mailbox, const mail::ChangesResult& server,
                    std::map<int64_t, MailMarks>* others) {
  // Here the server has told whole sets, so a UID that is in none of them means a read mail
  // without flag or answer. A row stored as unread whose UID is not in unseen is thus reported as
  // read.
  if (server.all_marks) {
    return mails->VisitMarks(mailbox, [&](const storage::MarkEntry& mail) {
      // A mail that the server does not have is in no set either and would look read; it is left
      // to the search for missing mails.
      if (server.uids && !server.uids->ContainsIndex(mail.uid)) return;
      const MailMarks marks(server.unseen.ContainsIndex(mail.uid), server.flagged.ContainsIndex(mail.uid),
                            mail.replied || server.answered.ContainsIndex(mail.uid));
      if (marks != MailMarks(mail.unread, mail.starred, mail.replied)) others->emplace(mail.mail_id, marks);
    });
  }
  // The pointers belong to server.marked and hold only as long as server does.
  std::map<std::string, const mail::IMAPMessage*> by_id;
  std::vector<std::string> ids;
  for (const auto& message : server.marked) {
    ids.push_back(std::to_string(message->uid));
    by_id[ids.back()] = message.get();
  }
  entity::MailMetas known;
  if (!mails->GetMailMetasByRemoteIds(mailbox, ids, storage::RowScope::kLive, &known)) return false;
  for (const entity::MailMetaPtr& mail : known) {
    MailMarks marks = ReadMarks(*by_id.at(mail->RemoteId));
    marks.replied |= mail->Replied;
    if (marks != MailMarks(*mail)) others->emplace(mail->LocalId, marks);
  }
  return true;
}

// These stay whatever the server has. Few mails are missing, as a rule: to ask for the imported ones of the whole
// mailbox would take longer.
bool LeaveOutImported(storage::MailMetaProvider* mails, std::vector<storage::UidEntry>* entries,
                      entity::MailMetas* rows) {
  // rows receives the imported mails as well; DidAskForMissing later cuts that list down to those
  // that really go.
  std::vector<int64_t> ids;
  for (const storage::UidEntry& entry : *entries) ids.push_back(entry.mail_id);
  if (!mails->GetMailMetasByIds(ids, rows, storage::RowScope::kAll)) return false;
  std::set<int64_t> imported;
  for (const entity::MailMetaPtr& mail : *rows) {
    if (!mail->BelongsToServer()) imported.insert(mail->LocalId);
  }
  std::erase_if(*entries, [&](const storage::UidEntry& entry) { return imported.contains(entry.mail_id); });
  return true;
}

// False: the server has the mail no longer as it is here.
bool OverlayAll(const std::vector<entity::SyncInfo>& changes, MailMarks* marks) {
  return std::ranges::all_of(changes, [marks](const entity::SyncInfo& change) { return marks->Overlay(change); });
}

}  // namespace

void SyncDownlinkFolderFlowIMAP::Start() {
  if (!IsListableRemoteMailbox(mailbox_) || !mailbox_.Selectable) return Finish(nullptr);
  const bool posted = shared::PostTaskForResult(
      shared::QX_DB, [mailbox = mailbox_] { return ReadKnown(mailbox); }, weak_.Bind([this](const Known& known) {
        known_ = known;
        if (!known_.read) return Finish(MakeStoreError("The ids of mails cannot be read."));
        if (known_.uid_validity == 0) return Finish(nullptr);  // the next listing finds it out
        // A status from another UID validity counts other UIDs. Emptied, its zeros cannot look
        // like a server set back in DidAskServer.
        if (known_.agreed.status.uid_validity != known_.uid_validity) known_.agreed = {};
        AskServer();
      }));
  if (!posted) Finish(MakeNoAccountError(kName));
}

SyncDownlinkFolderFlowIMAP::Known SyncDownlinkFolderFlowIMAP::ReadKnown(const entity::Mailbox& mailbox) {
  storage::AccountStorage* const storage = storage::GetAccountStorage(mailbox.account_id);
  Known known;
  known.read = storage && storage->mailbox_provider()->GetUidValidity(mailbox.Id, &known.uid_validity) &&
               storage->mailbox_provider()->GetAgreedStatus(mailbox.Id, &known.agreed);
  return known;
}

void SyncDownlinkFolderFlowIMAP::AskServer() {
  const mail::SessionInfoPtr info = CreateReceivingSessionInfo(mailbox_.account_id);
  if (!info) return Finish(MakeNoAccountError(kName));
  queued_.clear();
  // The queue is copied and the watch begun before the request goes out, so a change that finishes
  // while the server works is still known when its answer is merged. Otherwise the older marks in
  // that answer could undo it.
  AddQueuedChanges(mailbox_.account_id, &queued_);
  ended_ = storage::SyncCacheManager::GetInstance()->GetOrCreateCache(mailbox_.account_id)->WatchAll();
  auto operation = std::make_shared<mail::IMAPChangesOperation>(info, operations_.priority());
  operation->SetFolder(mailbox_.Id, known_.uid_validity);
  // The second look tells the server nothing of what is known here and takes a new connection, so
  // that its answer does not lean on the first one.
  if (second_look_) {
    operation->SetFreshConnection();
  } else {
    operation->SetKnownStatus(known_.agreed.status);
    operation->SetNews(FlowManager::GetInstance()->Get<AgreedMailboxes>()->TakeNews(mailbox_));
    const mail::UidResult* const seen = FlowManager::GetInstance()->Get<IMAPUidRegistry>()->FindNewer(mailbox_);
    if (seen && seen->uid_validity == known_.uid_validity) operation->SetSeen(seen->uids);
  }
  operation->SetCallback(weak_.Bind(
      [this](const shared::ErrorPtr& error, mail::ChangesResult server) { DidAskServer(error, std::move(server)); }));
  operations_.RunOperation(mail::GetIMAPOperationManager(), std::move(operation));
}

void SyncDownlinkFolderFlowIMAP::DidAskServer(const shared::ErrorPtr& error, mail::ChangesResult server) {
  if (error) return FinishWithError(error);
  server_ = std::move(server);
  const entity::FolderStatus &before = known_.agreed.status, &now = server_.status;
  // It may have given the UIDs up to the same one again, to other messages.
  const bool counts_anew = before.change > now.change && now.change != 0;
  // With 120 agreed as the next UID and 95 told now, the stored ids can stand for other messages,
  // so the mailbox is bound anew instead of compared. A 0 in the new status is taken as no value
  // and proves nothing.
  if ((before.uid_next > now.uid_next && now.uid_next != 0) || counts_anew) {
    LOG(WARNING) << "The server was set back to an older state of " << mailbox_;
    return FlowManager::GetInstance()->Get<RebindMailboxFlowScheduler>()->Run(
        mailbox_, operations_.priority(), weak_.Bind([this](const shared::ErrorPtr& error) {
          if (!error) ListNewMails(mailbox_, {}, kAllMails, operations_.priority(), {});  // under the ids of others
          Finish(error);
        }),
        true);
  }
  // With no UIDs and no marks in the answer there is nothing to merge. An equal status ends the
  // flow; a changed one skips the database step, and DidRemoveMissing stores it.
  if (!server_.uids && server_.marked.empty() && !server_.all_marks) {
    return now == before ? Finish(nullptr) : DidTakeChanges({.stored = true, .complete = known_.agreed.complete});
  }
  DoTakeChanges();
}

void SyncDownlinkFolderFlowIMAP::DoTakeChanges() {
  // Now queued_ has what waited when the server was asked, what ended since and what waits now.
  // The copy is made here, before the task for the other thread is posted, as ended_ may still
  // grow.
  queued_.insert(queued_.end(), ended_->begin(), ended_->end());
  AddQueuedChanges(mailbox_.account_id, &queued_);
  const bool posted = shared::PostTaskForResult(
      shared::QX_DB,
      [mailbox = mailbox_, server = server_, queued = queued_, complete = known_.agreed.complete] {
        return TakeChanges(mailbox, server, queued, complete);
      },
      weak_.Bind([this](Outcome outcome) { DidTakeChanges(std::move(outcome)); }));
  if (!posted) Finish(MakeNoAccountError(kName));
}

SyncDownlinkFolderFlowIMAP::Outcome SyncDownlinkFolderFlowIMAP::TakeChanges(const entity::Mailbox& mailbox,
                                                                            const mail::ChangesResult& server,
                                                                            const Changes& queued, bool was_complete) {
  storage::AccountStorage* const storage = storage::GetAccountStorage(mailbox.account_id);
  // Every early return below leaves stored false, which DidTakeChanges reports as an error.
  Outcome outcome{.complete = was_complete};
  if (!storage) return outcome;
  storage::MailMetaProvider* const mails = storage->mailmeta_provider();
  std::map<int64_t, MailMarks> others;
  if (!FindOtherMarks(mails, mailbox.Id, server, &others)) return outcome;
  std::map<int64_t, Changes> by_mail;
  for (const entity::SyncInfo& change : queued) by_mail[change.MailId].push_back(change);
  for (auto& [id, marks] : others) {
    Changes stored;  // what was queued here just now, without the user
    entity::MailMetas current;
    if (!storage->sync_provider()->ReadByMail(id, &stored) || !mails->GetMailMetasByIds({id}, &current)) return outcome;
    const bool waits = by_mail.contains(id) || !stored.empty();
    // A differing mail with a change of the user's keeps the mailbox from being settled, even if
    // its marks can be written now.
    outcome.settled &= !waits;
    // The user's changes go on top of the server's marks. If the server says read and a star is
    // queued here, the row becomes read and starred. by_mail[id] may create an empty list, which
    // overlays nothing and passes.
    if (current.empty() || (waits && (!OverlayAll(by_mail[id], &marks) || !OverlayAll(stored, &marks)))) continue;
    if (marks == MailMarks(*current[0])) continue;
    const auto changed = std::make_shared<entity::MailMeta>(*current[0]);
    marks.WriteTo(changed.get());
    outcome.changed.push_back(changed);
  }
  if (server.uids) {
    std::vector<storage::UidEntry> entries;
    if (!mails->GetUidMap(mailbox.Id, true, &entries)) return outcome;
    // What remains are UIDs with neither a row nor a change that takes the mail away. With 10, 11
    // and 15 stored, 10, 12, 15 and 16 on the server and 17 as its next UID, these are 12 and 16:
    // the list is not complete, and as 16 is above 15, has_newer is set. 12 alone would not set
    // it. 11 ends up in missing.
    shared::IndexSet unknown = *server.uids;
    unknown.RemoveIndexSet(CollectUids(entries));
    unknown.RemoveIndexSet(CollectLeavingUids(mailbox.Id, queued));
    outcome.complete = unknown.IsEmpty();
    // Needs the entries in rising order. Without any, each unknown UID counts as newer.
    const int64_t last_known = entries.empty() ? 0 : entries.back().uid;
    outcome.has_newer = !unknown.IsEmpty() && static_cast<int64_t>(unknown.AllRanges().back().End()) > last_known;
    // A mail that has come there since the server told its status may be missing in the answer.
    const auto is_there = [&](const storage::UidEntry& entry) {
      return entry.uid >= server.status.uid_next || server.uids->ContainsIndex(entry.uid);
    };
    std::erase_if(entries, is_there);
    if (!LeaveOutImported(mails, &entries, &outcome.left)) return outcome;
    outcome.missing = std::move(entries);
  }
  // The marks of a mail that the user is taking away are not looked at, and he may still bring it back.
  outcome.settled &= CollectLeavingUids(mailbox.Id, queued).IsEmpty();
  // In one commit, as a rule: each waits for the disk several times.
  const bool agrees = outcome.settled && !outcome.has_newer && outcome.missing.empty();
  // Marks and agreed status are written together or not at all. Missing mails postpone the
  // agreement until they have been asked for and removed; stored earlier, the status could hide
  // them from later runs.
  outcome.stored = storage->ExecuteInTransaction([&] {
    return mails->UpdateMailStatus(outcome.changed) &&
           (!agrees || storage->mailbox_provider()->SetAgreedStatus(mailbox.Id, {server.status, outcome.complete}));
  });
  outcome.has_agreed = agrees && outcome.stored;
  return outcome;
}

void SyncDownlinkFolderFlowIMAP::DidTakeChanges(Outcome outcome) {
  outcome_ = std::move(outcome);
  if (!outcome_.stored) return Finish(MakeStoreError("The state of mails cannot be stored."));
  PublishMarks(mailbox_.account_id, outcome_.changed);
  if (outcome_.missing.empty()) return DidRemoveMissing(nullptr);
  // Missing mails imply a list of UIDs, since TakeChanges fills missing only with one. An empty
  // list leads to a second round two seconds later, which runs the whole comparison anew; if that
  // is empty, too, the mails are still asked for by UID.
  if (!server_.uids->IsEmpty() || second_look_) return AskForMissing();
  constexpr int64_t kPause = 2000;  // ms. Its disk may not be there yet, say
  LOG(WARNING) << "The server shows no mail any more in " << mailbox_;
  second_look_ = true;
  shared::PostDelayedTask(shared::QX_MAIN, weak_.Bind([this] { AskServer(); }), kPause);
}

void SyncDownlinkFolderFlowIMAP::AskForMissing() {
  const mail::SessionInfoPtr info = CreateReceivingSessionInfo(mailbox_.account_id);
  if (!info) return Finish(MakeNoAccountError(kName));
  auto operation = std::make_shared<mail::IMAPFetchMessagesOperation>(info, operations_.priority());
  operation->SetFolder(mailbox_.Id, known_.uid_validity);
  operation->SetIndexes(CollectUids(outcome_.missing));
  operation->SetKind(mail::kFetchFlags);
  operation->SetCallback(weak_.Bind(
      [this](const shared::ErrorPtr& error, const mail::MessagesResult& found) { DidAskForMissing(error, found); }));
  operations_.RunOperation(mail::GetIMAPOperationManager(), std::move(operation));
}

void SyncDownlinkFolderFlowIMAP::DidAskForMissing(const shared::ErrorPtr& error, const mail::MessagesResult& found) {
  if (error) return FinishWithError(error);
  if (!found.messages.empty()) {
    LOG(WARNING) << "The server has left out " << found.messages.size() << " mails of " << mailbox_;
    shared::IndexSet there;
    for (const auto& message : found.messages) there.AddIndex(message->uid);
    std::erase_if(outcome_.missing, [&](const storage::UidEntry& entry) { return there.ContainsIndex(entry.uid); });
    // An answer that left mails out cannot be the base for an agreement, so its status is not
    // stored and the next run starts from the older one.
    outcome_.settled = false;
  }
  std::set<int64_t> missing;
  for (const storage::UidEntry& entry : outcome_.missing) missing.insert(entry.mail_id);
  // Mails that turned up and imported ones leave the list here, as neither are in missing.
  std::erase_if(outcome_.left, [&](const entity::MailMetaPtr& mail) { return !missing.contains(mail->LocalId); });
  MovedMarks::Of(mailbox_.account_id)->DidLeave(outcome_.left);
  AlsoStore agree;
  if (outcome_.settled && !outcome_.has_newer) {
    agree = [mailbox = mailbox_.Id, agreed = storage::AgreedStatus{server_.status, outcome_.complete},
             removed = outcome_.missing](storage::AccountStorage* storage) {
      return StoreAgreed(storage, mailbox, agreed, removed);
    };
    outcome_.has_agreed = true;
  }
  RemoveMissingMails(mailbox_, outcome_.missing,
                     weak_.Bind([this](const shared::ErrorPtr& removed) { DidRemoveMissing(removed); }),
                     std::move(agree));
}

// Ends the comparison also when nothing was missing. The listing is started even after a failed
// removal, and the flow does not wait for it.
void SyncDownlinkFolderFlowIMAP::DidRemoveMissing(const shared::ErrorPtr& error) {
  // They came behind the listing, and the status from which nothing seems to differ later has them already.
  if (outcome_.has_newer) ListNewMails(mailbox_, {}, kAllMails, operations_.priority(), {});
  if (!error) MovedMarks::Of(mailbox_.account_id)->DidList(mailbox_.Id, begun_);
  if (!error && outcome_.settled && !outcome_.has_newer) {
    // Only an answer without UIDs and marks comes here unstored: it went past TakeChanges, and
    // nothing else has written its status.
    if (!outcome_.has_agreed) {
      shared::PostTaskToDb([mailbox = mailbox_, agreed = storage::AgreedStatus{server_.status, outcome_.complete}] {
        if (auto* const provider = storage::GetMailboxProvider(mailbox.account_id)) {
          provider->SetAgreedStatus(mailbox.Id, agreed);
        }
      });
    }
    FlowManager::GetInstance()->Get<AgreedMailboxes>()->DidCompare(mailbox_);
    FlowManager::GetInstance()->Get<IMAPUidRegistry>()->DidAgree(mailbox_);
  }
  Finish(error);
}

// What the user had changed of a mail that is gone keeps its row for a while: then they do not agree yet.
bool SyncDownlinkFolderFlowIMAP::StoreAgreed(storage::AccountStorage* storage, const std::string& mailbox,
                                             const storage::AgreedStatus& agreed,
                                             const std::vector<storage::UidEntry>& removed) {
  std::vector<std::string> ids;
  for (const storage::UidEntry& entry : removed) ids.push_back(std::to_string(entry.uid));
  std::unordered_map<std::string, int64_t> left;
  if (!storage->mailmeta_provider()->FindRemoteIds(mailbox, ids, &left)) return false;
  // Remaining rows count as success without an agreement: nothing is stored, and the caller is not
  // told of a failure.
  return !left.empty() || storage->mailbox_provider()->SetAgreedStatus(mailbox, agreed);
}

}  // namespace qx
