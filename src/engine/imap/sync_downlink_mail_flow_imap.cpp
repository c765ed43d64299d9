/*
 * Brings a given set of stored mails into step with the server: asks for their flags by UID,
 * writes the differences, and removes those that do not come back. A message that does not match
 * the stored mail is fetched once more by identity, as its UID may now belong to another; if so,
 * the row loses its id and a listing is started. local_ is fixed before the request and serves as
 * the picture to compare with, while changes_ gathers the user's queue before and after it.
 */
#include "engine/imap/sync_downlink_mail_flow_imap.h"

#include <algorithm>

#include "engine/listing/mail_list_service.h"
#include "engine/server_ids/mail_marks.h"
#include "engine/server_ids/vanished_mails.h"
#include "engine/uplink/moved_marks.h"
#include "model/lookup/listable_mailbox.h"
#include "model/lookup/mail_cache_util.h"
#include "model/lookup/session_info.h"
#include "platform/base/log.h"
#include "protocol/imap/imap_operations.h"
#include "protocol/imap/message_batches.h"
#include "shared/thread_manager.h"
#include "storage/app/main_storage.h"
#include "storage/mail/account_storage.h"
#include "storage/mail/mailbox_provider.h"

namespace qx {
namespace {

constexpr const char* kName = "qx::SyncDownlinkMailFlowIMAP";

// On QX_DB. The next listing finds the mail under its new id, or finds that it is gone.
bool ForgetId(storage::AccountStorage* storage, const entity::MailMeta& known) {
  // Check and write share a transaction, so the id cannot change between them. A row that has
  // moved or has another id by now is left alone and counts as done; false means only that the
  // database failed.
  return storage->ExecuteInTransaction([&] {
    entity::MailMetas current;
    if (!storage->mailmeta_provider()->GetMailMetasByIds({known.LocalId}, &current)) return false;
    const bool is_there =
        !current.empty() && current[0]->Mailbox == known.Mailbox && current[0]->RemoteId == known.RemoteId;
    return !is_there || storage->mailmeta_provider()->SetRemoteId(known.LocalId, entity::kIdLost);
  });
}

}  // namespace

void SyncDownlinkMailFlowIMAP::Start() {
  if (mails_.empty() || !IsListableRemoteMailbox(mailbox_)) return Finish(nullptr);
  const bool posted = shared::PostTaskForResult(
      shared::QX_DB, [mailbox = mailbox_, mails = mails_] { return ReadLocalMails(mailbox, mails); },
      weak_.Bind([this](std::shared_ptr<const LocalMails> local) {
        local_ = std::move(local);
        FetchMailsStatus();
      }));
  if (!posted) Finish(MakeNoAccountError(kName));
}

std::shared_ptr<const SyncDownlinkMailFlowIMAP::LocalMails> SyncDownlinkMailFlowIMAP::ReadLocalMails(
    const entity::Mailbox& mailbox, const std::vector<int64_t>& mails) {
  const auto local = std::make_shared<LocalMails>();
  storage::AccountStorage* const storage = storage::GetAccountStorage(mailbox.account_id);
  entity::MailMetas metas;
  if (!storage || !storage->mailbox_provider()->GetUidValidity(mailbox.Id, &local->uid_validity) ||
      !storage->mailmeta_provider()->GetMailMetasByIds(mails, &metas)) {
    // Null stands for a failed read; an empty map is a valid result that ends the flow without an
    // error.
    return nullptr;
  }
  for (const entity::MailMetaPtr& mail : metas) {
    const uint32_t uid = storage::ParseUid(mail->RemoteId);
    // Left out are mails without a UID, those in another mailbox, and those that are only here:
    // asking for them would make them look missing.
    if (uid == 0 || mail->Mailbox != mailbox.Id || !mail->BelongsToServer()) continue;
    if (!local->by_uid.try_emplace(uid, mail).second) LOG(ERROR) << "Duplicate remote id " << uid;
  }
  return local;
}

void SyncDownlinkMailFlowIMAP::FetchMailsStatus() {
  if (!local_) return Finish(shared::MakeDatabaseError(0, kName, "Mails cannot be read."));
  if (local_->by_uid.empty() || local_->uid_validity == 0) return Finish(nullptr);  // 0: the next listing finds it out
  const mail::SessionInfoPtr info = CreateReceivingSessionInfo(mailbox_.account_id);
  if (!info) return Finish(MakeNoAccountError(kName));
  // Taken before the request and again in ApplyAllStatus: a change that ends in between is in the
  // first copy only, one that the user makes in between in the second only.
  AddQueuedChanges(mailbox_.account_id, &changes_);
  shared::IndexSet uids;
  for (const auto& [uid, mail] : local_->by_uid) uids.AddIndex(uid);
  auto operation = std::make_shared<mail::IMAPFetchMessagesOperation>(info, operations_.priority());
  operation->SetFolder(mailbox_.Id, local_->uid_validity);
  operation->SetIndexes(std::move(uids));
  operation->SetKind(mail::kFetchFlags);
  operation->SetCallback(weak_.Bind([this](const shared::ErrorPtr& error, mail::MessagesResult messages) {
    DidFetchMailsStatus(error, std::move(messages));
  }));
  operations_.RunOperation(mail::GetIMAPOperationManager(), std::move(operation));
}

void SyncDownlinkMailFlowIMAP::DidFetchMailsStatus(const shared::ErrorPtr& error, mail::MessagesResult messages) {
  if (error) return FinishWithError(error);
  messages_ = std::move(messages);
  shared::IndexSet suspects;
  for (const auto& message : messages_.messages) {
    const auto known = local_->by_uid.find(message->uid);
    // A first test on what came with the flags. A mismatch makes the message only a suspect; it
    // takes the identity fetch to call it replaced.
    if (known != local_->by_uid.end() && !mail::KnownMessage::Of(*known->second).IsSame(*message)) {
      suspects.AddIndex(message->uid);
    }
  }
  suspects.IsEmpty() ? ApplyAllStatus() : CheckIdentities(suspects);
}

void SyncDownlinkMailFlowIMAP::CheckIdentities(const shared::IndexSet& uids) {
  const mail::SessionInfoPtr info = CreateReceivingSessionInfo(mailbox_.account_id);
  if (!info) return Finish(MakeNoAccountError(kName));
  auto operation = std::make_shared<mail::IMAPFetchMessagesOperation>(info, operations_.priority());
  operation->SetFolder(mailbox_.Id, local_->uid_validity);
  operation->SetIndexes(uids);
  operation->SetKind(mail::kFetchIdentity);
  operation->SetCallback(weak_.Bind([this](const shared::ErrorPtr& error, const mail::MessagesResult& messages) {
    DidCheckIdentities(error, messages);
  }));
  operations_.RunOperation(mail::GetIMAPOperationManager(), std::move(operation));
}

void SyncDownlinkMailFlowIMAP::DidCheckIdentities(const shared::ErrorPtr& error, const mail::MessagesResult& messages) {
  // One that the server cannot read counts as the same.
  if (error && !mail::IsPartialFailure(error)) return FinishWithError(error);
  for (const auto& message : messages.messages) {
    if (!mail::KnownMessage::Of(*local_->by_uid.at(message->uid)).IsSame(*message)) replaced_.AddIndex(message->uid);
  }
  ApplyAllStatus();
}

void SyncDownlinkMailFlowIMAP::ApplyAllStatus() {
  AddQueuedChanges(mailbox_.account_id, &changes_);
  // local_ is shared with the database thread without a copy of the mails, which works because it
  // is const and no step changes it any more; messages_ is given away here.
  const bool posted = shared::PostTaskForResult(
      shared::QX_DB,
      [mailbox = mailbox_, local = local_, messages = std::move(messages_), changes = changes_, replaced = replaced_] {
        return ApplyStatus(mailbox, *local, messages, changes, replaced);
      },
      weak_.Bind([this](const Outcome& outcome) { DidApplyStatus(outcome); }));
  if (!posted) Finish(MakeNoAccountError(kName));
}

// A row that differs from what it was before the server was asked has been changed by the user: it stays.
SyncDownlinkMailFlowIMAP::Outcome SyncDownlinkMailFlowIMAP::ApplyStatus(const entity::Mailbox& mailbox,
                                                                        const LocalMails& local,
                                                                        const mail::MessagesResult& messages,
                                                                        const Changes& changes,
                                                                        const shared::IndexSet& replaced) {
  storage::AccountStorage* const storage = storage::GetAccountStorage(mailbox.account_id);
  Outcome outcome;
  if (!storage) return outcome;
  std::map<int64_t, Changes> by_mail;
  for (const entity::SyncInfo& change : changes) by_mail[change.MailId].push_back(change);
  // Starts with all mails that were asked for; each answer takes its own out, and the rest are
  // missing. Asked for 5, 8 and 9 and given 5 and 9, 8 remains. An answer to a UID that was not
  // asked for, or a second one to the same UID, finds nothing to extract and is skipped.
  std::map<uint32_t, entity::MailMetaPtr> missing = local.by_uid;
  for (const auto& message : messages.messages) {
    const auto node = missing.extract(message->uid);
    if (!node) continue;
    const entity::MailMeta& known = *node.mapped();
    // Its flags belong to another message, so none are applied; having left the map, the mail is
    // not removed either.
    if (replaced.ContainsIndex(message->uid)) {
      if (!ForgetId(storage, known)) return outcome;
      outcome.replaced.push_back(known.LocalId);
      continue;
    }
    MailMarks marks = ReadMarks(*message);
    const auto queued = by_mail.find(known.LocalId);
    // The user's changes go on top of the server's marks. If the row is read here, that change
    // still waits and the server says unread, the overlay gives read again, which equals the row,
    // and nothing is written. A mail whose change cannot be laid over is left as it is.
    const bool is_here = queued == by_mail.end() ||
                         std::ranges::all_of(queued->second, [&](const auto& change) { return marks.Overlay(change); });
    if (!is_here || marks == MailMarks(known)) continue;
    entity::MailMetas current;  // none: deleted meanwhile
    if (!storage->mailmeta_provider()->GetMailMetasByIds({known.LocalId}, &current)) return outcome;
    if (current.empty() || current[0]->Mailbox != mailbox.Id || MailMarks(*current[0]) != MailMarks(known)) continue;
    const auto changed = std::make_shared<entity::MailMeta>(*current[0]);
    marks.WriteTo(changed.get());
    outcome.changed.push_back(changed);
  }
  for (const auto& [uid, mail] : missing) outcome.missing.push_back({uid, mail->LocalId});
  // stored can turn true only here; each earlier return leaves it false, and DidApplyStatus then
  // ends with an error.
  outcome.stored = storage->mailmeta_provider()->UpdateMailStatus(outcome.changed);
  return outcome;
}

void SyncDownlinkMailFlowIMAP::DidApplyStatus(const Outcome& outcome) {
  if (!outcome.stored) return Finish(shared::MakeDatabaseError(0, kName, "The state of mails cannot be stored."));
  PublishMarks(mailbox_.account_id, outcome.changed);
  for (const int64_t mail : outcome.replaced) {
    cache::ChangeCachedRecord({mailbox_.account_id, mail}, [](entity::MailMeta* meta) {
      // The cached record may have moved on meanwhile: one without a valid id keeps what it has.
      if (storage::IsValidRemoteId(meta->RemoteId)) meta->RemoteId = entity::kIdLost;
    });
  }
  if (!outcome.replaced.empty()) {
    LOG(WARNING) << "The server has given UIDs anew in " << mailbox_;
    // The flow does not wait for this listing.
    ListNewMails(mailbox_, {}, kAllMails, operations_.priority(), {});
  }
  // DidLeave gets the mails as they were read before the request, and gets them before their
  // removal begins.
  entity::MailMetas left;
  for (const storage::UidEntry& entry : outcome.missing) left.push_back(local_->by_uid.at(entry.uid));
  MovedMarks::Of(mailbox_.account_id)->DidLeave(left);
  RemoveMissingMails(mailbox_, outcome.missing, weak_.Bind([this](const shared::ErrorPtr& error) { Finish(error); }));
}

}  // namespace qx
