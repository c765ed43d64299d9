#include "engine/imap/sync_downlink_mail_flow_imap.h"

#include <algorithm>

#include "engine/listing/mail_list_service.h"
#include "engine/server_ids/vanished_mails.h"
#include "model/cache/cache_manager.h"
#include "model/cache/mail_list_cache.h"
#include "model/lookup/listable_mailbox.h"
#include "model/lookup/mail_cache_util.h"
#include "model/lookup/mailbox_util.h"
#include "model/lookup/session_info.h"
#include "model/notify/notification_center.h"
#include "platform/base/log.h"
#include "protocol/imap/imap_folder.h"
#include "protocol/imap/imap_operations.h"
#include "protocol/imap/message_batches.h"
#include "shared/thread_manager.h"
#include "storage/app/main_storage.h"
#include "storage/mail/account_storage.h"
#include "storage/mail/mailbox_provider.h"
#include "storage/mail/sync_cache.h"
#include "storage/mail/sync_provider.h"

namespace qx {
namespace {

constexpr const char* kName = "qx::SyncDownlinkMailFlowIMAP";

struct Status {
  explicit Status(const entity::MailMeta& mail) : unread(mail.Unread), starred(mail.Starred), replied(mail.Replied) {}
  explicit Status(const mail::IMAPMessage& message)
      : unread(!(message.flags & mail::kSeen)),
        starred(message.flags & mail::kFlagged),
        replied(message.flags & mail::kAnswered) {}
  void WriteTo(entity::MailMeta* mail) const {
    mail->Unread = unread;
    mail->Starred = starred;
    mail->Replied = replied;
  }
  friend bool operator==(const Status&, const Status&) = default;

  bool unread, starred, replied;
};

// False: the server has the mail no longer as it is here.
bool Overlay(const entity::SyncInfo& change, Status* status) {
  switch (change.Type) {
    case entity::kStarMail:
    case entity::kUnstarMail:
      status->starred = change.Type == entity::kStarMail;
      return true;
    case entity::kReadMail:
    case entity::kUnreadMail:
      status->unread = change.Type == entity::kUnreadMail;
      return true;
    case entity::kMarkReplied:
      status->replied = true;
      return true;
    default:
      return false;
  }
}

void GetQueuedChanges(int64_t account, std::vector<entity::SyncInfo>* changes) {
  storage::SyncCache::Changes queued;
  storage::SyncCacheManager::GetInstance()->GetOrCreateCache(account)->GetAll(&queued);
  changes->insert(changes->end(), queued.begin(), queued.end());
}

// On QX_DB. The next listing finds the mail under its new id, or finds that it is gone.
bool ForgetId(storage::AccountStorage* storage, const entity::MailMeta& known) {
  return storage->ExecuteInTransaction([&] {
    entity::MailMetas current;
    if (!storage->mailmeta_provider()->GetMailMetasByIds({known.LocalId}, &current)) return false;
    const bool is_there =
        !current.empty() && current[0]->Mailbox == known.Mailbox && current[0]->RemoteId == known.RemoteId;
    return !is_there || storage->mailmeta_provider()->SetRemoteId(known.LocalId, entity::kIdLost);
  });
}

mail::KnownMessage MakeKnownMessage(const entity::MailMeta& mail, bool with_id) {
  return {with_id ? mail.MessageId : "", static_cast<uint64_t>(mail.Size)};
}

// What the user did while the mails were stored is stored behind them, and the caches have it already.
void TellAll(int64_t account, const entity::MailMetas& changed) {
  std::vector<entity::SyncInfo> queued;
  GetQueuedChanges(account, &queued);
  std::map<int64_t, Status> states;
  for (const entity::MailMetaPtr& mail : changed) states.emplace(mail->LocalId, Status(*mail));
  for (const entity::SyncInfo& change : queued) {
    if (const auto state = states.find(change.MailId); state != states.end()) Overlay(change, &state->second);
  }
  entity::MailMetas cached;
  for (const auto& [mail, status] : states) {
    const auto record =
        cache::ChangeCachedRecord({account, mail}, [&](entity::MailMeta* meta) { status.WriteTo(meta); });
    if (record) cached.push_back(record);
  }
  if (!cached.empty()) {
    notify::MailNotification::GetList()->Notify(&notify::MailNotification::Observer::OnMailMetasChanged, cached);
  }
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
    return nullptr;
  }
  for (const entity::MailMetaPtr& mail : metas) {
    const uint32_t uid = storage::ParseUid(mail->RemoteId);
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
  GetQueuedChanges(mailbox_.account_id, &changes_);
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
    if (known != local_->by_uid.end() && !MakeKnownMessage(*known->second, false).IsSame(*message)) {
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
    if (!MakeKnownMessage(*local_->by_uid.at(message->uid), true).IsSame(*message)) replaced_.AddIndex(message->uid);
  }
  ApplyAllStatus();
}

void SyncDownlinkMailFlowIMAP::ApplyAllStatus() {
  GetQueuedChanges(mailbox_.account_id, &changes_);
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
  std::map<uint32_t, entity::MailMetaPtr> missing = local.by_uid;
  for (const auto& message : messages.messages) {
    const auto node = missing.extract(message->uid);
    if (!node) continue;
    const entity::MailMeta& known = *node.mapped();
    if (replaced.ContainsIndex(message->uid)) {
      if (!ForgetId(storage, known)) return outcome;
      outcome.replaced.push_back(known.LocalId);
      continue;
    }
    Status status(*message);
    const auto queued = by_mail.find(known.LocalId);
    const bool is_here = queued == by_mail.end() || std::ranges::all_of(queued->second, [&](const auto& change) {
                           return Overlay(change, &status);
                         });
    if (!is_here || status == Status(known)) continue;
    entity::MailMetas current;  // none: deleted meanwhile
    if (!storage->mailmeta_provider()->GetMailMetasByIds({known.LocalId}, &current)) return outcome;
    if (current.empty() || current[0]->Mailbox != mailbox.Id || Status(*current[0]) != Status(known)) continue;
    const auto changed = std::make_shared<entity::MailMeta>(*current[0]);
    status.WriteTo(changed.get());
    outcome.changed.push_back(changed);
  }
  for (const auto& [uid, mail] : missing) outcome.missing.push_back({uid, mail->LocalId});
  outcome.stored = storage->mailmeta_provider()->UpdateMailStatus(outcome.changed);
  return outcome;
}

void SyncDownlinkMailFlowIMAP::DidApplyStatus(const Outcome& outcome) {
  if (!outcome.stored) return Finish(shared::MakeDatabaseError(0, kName, "The state of mails cannot be stored."));
  TellAll(mailbox_.account_id, outcome.changed);
  for (const int64_t mail : outcome.replaced) {
    cache::ChangeCachedRecord({mailbox_.account_id, mail}, [](entity::MailMeta* meta) {
      if (storage::IsValidRemoteId(meta->RemoteId)) meta->RemoteId = entity::kIdLost;
    });
  }
  if (!outcome.replaced.empty()) {
    LOG(WARNING) << "The server has given UIDs anew in " << mailbox_;
    ListNewMails(mailbox_, {}, kAllMails, operations_.priority(), {});
  }
  if (!outcome.changed.empty()) MailboxUtil::GetMailboxUnreads(mailbox_.account_id);
  RemoveMissingMails(mailbox_, outcome.missing, weak_.Bind([this](const shared::ErrorPtr& error) { Finish(error); }));
}

}  // namespace qx
