/*
 * Gives the stored mails of an IMAP mailbox their new ids after the server has changed its
 * UIDVALIDITY. A flow lists all UIDs, forgets the old ids, then fetches what identifies the
 * messages and binds them to stored mails batch by batch. At the end it gives up lost changes and
 * removes mails that stayed unbound. uids_, uid_validity_ and unreadable_ carry the state from
 * step to step, and Finish answers all callers. The scheduler keeps one flow for each mailbox,
 * which later callers join, and remembers pauses and since when a mailbox has been empty.
 */
#include "engine/imap/rebind_mailbox_flow.h"

#include "engine/frame/flow_manager.h"
#include "engine/imap/imap_uid_registry.h"
#include "engine/server_ids/vanished_mails.h"
#include "model/cache/accounts.h"
#include "model/lookup/listable_mailbox.h"
#include "model/lookup/mail_cache_util.h"
#include "model/lookup/mailbox_cache_util.h"
#include "model/lookup/session_info.h"
#include "platform/base/log.h"
#include "platform/base/time.h"
#include "protocol/base/error_code.h"
#include "protocol/mime/message_header.h"
#include "shared/thread_manager.h"
#include "storage/app/main_storage.h"
#include "storage/mail/account_storage.h"
#include "storage/mail/mailbox_provider.h"
#include "storage/mail/sync_cache.h"
#include "storage/mail/sync_provider.h"

namespace qx {
namespace {

constexpr const char* kName = "qx::RebindMailboxFlow";
constexpr uint64_t kMessagesAtOnce = 1000;

shared::ErrorPtr MakeStoreError() {
  return shared::MakeDatabaseError(0, kName, "Mails cannot take their new ids.");
}

storage::ServerCopy MakeCopy(const mail::IMAPMessage& message) {
  mime::MessageHeader header;
  header.Parse(message.header);
  entity::MailMeta meta;
  header.FillMailMeta(&meta);
  storage::ServerCopy copy;
  copy.remote_id = std::to_string(message.uid);
  copy.message_id = meta.MessageId;
  copy.sent_id = meta.SentId;
  copy.orig_date = meta.OrigDate;
  copy.received_date = message.internal_date;
  copy.size = static_cast<int64_t>(message.size);
  return copy;
}

// All on QX_DB.
std::optional<uint32_t> ReadUidValidity(const entity::Mailbox& mailbox) {
  storage::AccountStorage* const storage = storage::GetAccountStorage(mailbox.account_id);
  uint32_t value = 0;
  // No value means that the read failed, and ends the flow. A stored 0 is a value: it differs from
  // what the server tells, and so leads to ForgetOldIds.
  if (!storage || !storage->mailbox_provider()->GetUidValidity(mailbox.Id, &value)) return std::nullopt;
  return value;
}

bool ForgetStoredIds(const entity::Mailbox& mailbox, uint32_t uid_validity) {
  storage::AccountStorage* const storage = storage::GetAccountStorage(mailbox.account_id);
  return storage && storage::ForgetRemoteIds(storage, mailbox.Id, uid_validity);
}

std::optional<std::vector<int64_t>> ReadUnboundMails(const entity::Mailbox& mailbox) {
  storage::AccountStorage* const storage = storage::GetAccountStorage(mailbox.account_id);
  std::vector<int64_t> mails;
  if (!storage || !storage::GetUnboundMails(storage, mailbox.Id, &mails)) return std::nullopt;
  return mails;
}

// The row of a mail whose last move is given up waits for no id any more: the server has it there already, or not at
// all. What was written here may have yet to reach the server.
bool VoidAwaitedId(storage::AccountStorage* storage, const entity::SyncInfo& move) {
  entity::MailMetas mail;
  std::vector<entity::SyncInfo> changes;
  if (!storage->mailmeta_provider()->GetMailMetasByIds({move.MailId}, &mail) ||
      !storage->sync_provider()->ReadByMail(move.MailId, &changes)) {
    return false;
  }
  // A draft still to be saved or a later move can yet give the mail its id, so the row must go on
  // waiting. If moves 5 and 8 of one mail are there and 5 is given up, 8 keeps the row as it is.
  const bool has_more_to_do = std::ranges::any_of(changes, [&](const entity::SyncInfo& change) {
    return change.Type == entity::kSaveDraft || (change.Type == entity::kMoveMail && change.LocalId > move.LocalId);
  });
  // A mail that is gone, or no longer waits for an id, needs nothing. That counts as success,
  // since false would stop the moves that follow.
  if (has_more_to_do || mail.empty() || mail[0]->RemoteId != entity::kIdOnItsWay || !mail[0]->SentId.empty())
    return true;
  return storage->mailmeta_provider()->SetRemoteId(move.MailId, entity::kIdLost);
}

bool VoidAwaitedIds(int64_t account, const std::vector<entity::SyncInfo>& moves) {
  storage::AccountStorage* const storage = storage::GetAccountStorage(account);
  return storage && storage->ExecuteInTransaction([&] {
    return std::ranges::all_of(moves, [&](const entity::SyncInfo& move) { return VoidAwaitedId(storage, move); });
  });
}

}  // namespace

// The row of a moved mail lies in the target, so it is there that it is bound or removed.
void GiveUpLostChanges(int64_t account, const std::string& mailbox, int priority, const DoneCallback& done) {
  const auto queue = storage::SyncCacheManager::GetInstance()->GetOrCreateCache(account);
  storage::SyncCache::Changes moves = queue->FindLost(mailbox);
  std::erase_if(moves, [](const entity::SyncInfo& change) { return change.Type != entity::kMoveMail; });
  const auto drop = [=](bool stored) {
    // The queue lets go of the changes only after the store has been written. When the task fails
    // or cannot be posted, they stay there for another attempt.
    if (!stored) return done(MakeStoreError());
    queue->DropLost(mailbox);
    for (const entity::SyncInfo& move : moves) {
      const entity::Mailbox target = cache::GetMailboxById(account, move.MailboxDest);
      if (target.Id.empty() || !IsListableRemoteMailbox(target)) continue;
      // The target is bound by a flow of its own, for which done does not wait and whose outcome
      // is not looked at.
      FlowManager::GetInstance()->Get<RebindMailboxFlowScheduler>()->Run(target, priority, [](const auto&) {});
    }
    done(nullptr);
  };
  if (!shared::PostTaskForResult(
          shared::QX_DB, [account, moves] { return VoidAwaitedIds(account, moves); }, drop)) {
    drop(false);
  }
}

RebindMailboxFlow::RebindMailboxFlow(const entity::Mailbox& mailbox, int priority)
    : RunOperationProxy(priority), mailbox_(mailbox), uids_(kMessagesAtOnce) {}

void RebindMailboxFlow::Run(DoneCallback done) {
  callbacks_.push_back(std::move(done));
  // Only the first caller starts the work; those who come while it runs add their callback and are
  // answered by the same Finish.
  if (callbacks_.size() > 1) return;
  LOG(WARNING) << "The server has rebuilt " << mailbox_;
  ListUids();
}

void RebindMailboxFlow::ListUids() {
  const mail::SessionInfoPtr info = CreateReceivingSessionInfo(mailbox_.account_id);
  if (!info) return Finish(MakeNoAccountError(kName));
  auto operation = std::make_shared<mail::IMAPSearchOperation>(info, priority());
  // No UIDVALIDITY is given, as this search is what tells the new one; the fetches that follow are
  // tied to it.
  operation->SetFolder(mailbox_.Id);
  operation->SetExpression({.uids = shared::IndexSet::CreateWithRange(shared::MakeFullRange())});
  operation->SetCallback(
      weak_.Bind([this](const shared::ErrorPtr& error, const mail::UidResult& result) { DidListUids(error, result); }));
  RunOperation(mail::GetIMAPOperationManager(), std::move(operation));
}

void RebindMailboxFlow::DidListUids(const shared::ErrorPtr& error, const mail::UidResult& result) {
  if (error) return Finish(error);
  uid_validity_ = result.uid_validity;
  uids_.Add(result.uids);
  is_empty_ = result.uids.IsEmpty();
  // With set_back_ the stored ids are forgotten even when the UIDVALIDITY is equal, which then
  // proves nothing about them.
  const bool posted = shared::PostTaskForResult(
      shared::QX_DB, [mailbox = mailbox_] { return ReadUidValidity(mailbox); },
      weak_.Bind([this](std::optional<uint32_t> known) {
        if (!known) return Finish(MakeStoreError());
        *known == uid_validity_ && !set_back_ ? FetchIdentities() : ForgetOldIds();  // equal: it had been broken off
      }));
  if (!posted) Finish(MakeStoreError());
}

void RebindMailboxFlow::ForgetOldIds() {
  // The old ids must be gone from the cache and the store before the first new one is bound: UID
  // 12 may have named one message before the rebuild and name another now.
  cache::ForgetRemoteIds(mailbox_.account_id, mailbox_.Id);
  const bool posted = shared::PostTaskForResult(
      shared::QX_DB, [mailbox = mailbox_, validity = uid_validity_] { return ForgetStoredIds(mailbox, validity); },
      weak_.Bind([this](bool forgotten) {
        if (!forgotten) return Finish(MakeStoreError());
        FetchIdentities();
      }));
  if (!posted) Finish(MakeStoreError());
}

void RebindMailboxFlow::FetchIdentities() {
  // FetchIdentities and DidBindMessages take turns until no batch is left. For an empty mailbox
  // that is so at once, and nothing is fetched.
  const shared::IndexSet newest = uids_.Next();
  if (newest.IsEmpty()) return DidBindAll();
  const mail::SessionInfoPtr info = CreateReceivingSessionInfo(mailbox_.account_id);
  if (!info) return Finish(MakeNoAccountError(kName));
  auto operation = std::make_shared<mail::IMAPFetchMessagesOperation>(info, priority());
  operation->SetFolder(mailbox_.Id, uid_validity_);
  operation->SetIndexes(newest);
  operation->SetKind(mail::kFetchIdentity);
  operation->SetCallback(weak_.Bind([this, newest](const shared::ErrorPtr& error, mail::MessagesResult result) {
    DidFetchIdentities(newest, error, std::move(result));
  }));
  RunOperation(mail::GetIMAPOperationManager(), std::move(operation));
}

void RebindMailboxFlow::DidFetchIdentities(const shared::IndexSet& batch, const shared::ErrorPtr& error,
                                           mail::MessagesResult result) {
  if (error && !mail::IsPartialFailure(error)) return Finish(error);
  if (error) unreadable_.AddIndexSet(uids_.AskAgain(batch, result.messages));
  constexpr uint64_t kMostUnreadable = 100;  // each may have cost a login; beyond that the server is at fault
  // Without further UIDs the next round goes to DidBindAll, which reports the failure. The
  // messages that did come with this batch are still bound. With 100 unreadable ones the flow goes
  // on, with 101 it stops.
  if (unreadable_.Count() > kMostUnreadable) uids_.Clear();
  const bool posted = shared::PostTaskForResult(
      shared::QX_DB, [mailbox = mailbox_, result = std::move(result)] { return BindMessages(mailbox, result); },
      weak_.Bind([this](const std::optional<Places>& given) { DidBindMessages(given); }));
  if (!posted) Finish(MakeStoreError());
}

std::optional<RebindMailboxFlow::Places> RebindMailboxFlow::BindMessages(const entity::Mailbox& mailbox,
                                                                         const mail::MessagesResult& messages) {
  storage::AccountStorage* const storage = storage::GetAccountStorage(mailbox.account_id);
  // The stored UIDVALIDITY may have changed while the answer was on its way. UIDs from another one
  // must not be written beside the ids stored now, so the batch is refused and the flow ends with
  // an error.
  if (!storage || ReadUidValidity(mailbox) != messages.uid_validity) return std::nullopt;
  std::vector<storage::ServerCopy> copies;
  for (const auto& message : messages.messages) copies.push_back(MakeCopy(*message));
  Places given;
  if (!storage::BindServerCopies(storage, mailbox.Id, &copies, &given)) return std::nullopt;
  return given;
}

void RebindMailboxFlow::DidBindMessages(const std::optional<Places>& given) {
  if (!given) return Finish(MakeStoreError());
  cache::TakeRemoteIds(mailbox_.account_id, *given);
  FetchIdentities();
}

void RebindMailboxFlow::DidBindAll() {
  // A mail that stayed unbound may belong to one of the unreadable messages, so nothing may be
  // removed as gone. The flow ends with an error before it gets to that.
  if (!unreadable_.IsEmpty()) {
    FlowManager::GetInstance()->Get<RebindMailboxFlowScheduler>()->OnUnreadableMessages(mailbox_);
    return Finish(mail::MakeMailError("IMAP", mail::ErrorCode::Fetch));
  }
  GiveUpLostChanges(mailbox_.account_id, mailbox_.Id, priority(), weak_.Bind([this](const shared::ErrorPtr& error) {
    error ? Finish(error) : RemoveUnboundMails();
  }));
}

void RebindMailboxFlow::RemoveUnboundMails() {
  const bool posted = shared::PostTaskForResult(
      shared::QX_DB, [mailbox = mailbox_] { return ReadUnboundMails(mailbox); },
      weak_.Bind([this](const std::optional<std::vector<int64_t>>& mails) {
        if (!mails) return Finish(MakeStoreError());
        auto* const scheduler = FlowManager::GetInstance()->Get<RebindMailboxFlowScheduler>();
        const cache::AccountConfigPtr config = cache::GetAccountConfig(mailbox_.account_id);
        const bool keeps_backup = config && config->MailBackupType != 0;
        // IsEmptyForLong has to stand first, as it must be called each time: it starts the clock
        // for an empty mailbox and clears it for one with messages. Behind is_empty_ it would not
        // learn that the mailbox was filled again, and the old clock would run on. The mails stay
        // only while the emptiness is recent and the account keeps no backup.
        if (!scheduler->IsEmptyForLong(mailbox_, is_empty_) && is_empty_ && !keeps_backup && !mails->empty()) {
          LOG(WARNING) << mailbox_ << " is empty on the server. Its mails stay for a while.";
          return Finish(nullptr);
        }
        LOG(INFO) << mailbox_ << ": " << mails->size() << " mails are gone from the server";
        RemoveVanishedMails(mailbox_.account_id, *mails,
                            weak_.Bind([this](const shared::ErrorPtr& error) { Finish(error); }));
      }));
  if (!posted) Finish(MakeStoreError());
}

void RebindMailboxFlow::Finish(const shared::ErrorPtr& error) {
  if (error) LOG(ERROR) << mailbox_ << " was not bound anew: " << error;
  FlowManager::GetInstance()->Get<IMAPUidRegistry>()->Forget(mailbox_);
  // Moved out, so that a callback that calls Run again cannot change the list while it is walked.
  // After Complete the loop uses nothing of the flow itself.
  const std::vector<DoneCallback> callbacks = std::exchange(callbacks_, {});
  Complete();  // first: who is told may ask again
  for (const DoneCallback& callback : callbacks) callback(error);
}

void RebindMailboxFlowScheduler::Run(const entity::Mailbox& mailbox, int priority, DoneCallback done, bool set_back) {
  RebindMailboxFlow* flow = flows_.Find(mailbox);
  if (flow) {
    flow->RaisePriority(priority);
  } else {
    flow = flows_.Add(mailbox, std::make_shared<RebindMailboxFlow>(mailbox, priority));
  }
  // Set before Run, so that a new flow knows it from the start. In one that is running it still
  // counts until the listed UIDVALIDITY is compared with the stored one.
  if (set_back) flow->SetServerWasSetBack();
  flow->Run(std::move(done));
}

bool RebindMailboxFlowScheduler::IsWorthRepeating(const entity::Mailbox& mailbox) const {
  const auto pause = repeat_at_.find(mailbox);
  return pause == repeat_at_.end() || pause->second <= platform::TicksMs();
}

void RebindMailboxFlowScheduler::OnUnreadableMessages(const entity::Mailbox& mailbox) {
  constexpr int64_t kPauseMs = 60 * 60 * 1000;
  // The pause is one hour: reported at tick 5000, the mailbox is worth repeating from 3605000 on.
  // Another report moves the end further.
  repeat_at_[mailbox] = platform::TicksMs() + kPauseMs;
}

bool RebindMailboxFlowScheduler::IsEmptyForLong(const entity::Mailbox& mailbox, bool is_empty) {
  if (!is_empty) return empty_since_.erase(mailbox) > 0;
  // The emplace keeps a time that is there already, so the clock runs from the first empty listing
  // and not from the latest. With a patience_ of 1000, a mailbox first seen empty at tick 5000
  // gives true from 6000 on.
  return platform::TicksMs() - empty_since_.emplace(mailbox, platform::TicksMs()).first->second >= patience_;
}

void RebindMailboxFlowScheduler::OnAccountEvent(const entity::AccountMeta& account) {
  flows_.AbortAccount(account.id, MakeNoAccountError(kName));
}

}  // namespace qx
