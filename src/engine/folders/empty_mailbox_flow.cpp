#include "engine/folders/empty_mailbox_flow.h"

#include "engine/frame/flow_scheduler.h"
#include "engine/server_ids/mail_changes.h"
#include "engine/uplink/uplink_service.h"
#include "model/lookup/listable_mailbox.h"
#include "model/lookup/session_info.h"
#include "platform/base/log.h"
#include "protocol/base/operation_manager.h"
#include "protocol/imap/imap_operations.h"
#include "shared/thread_manager.h"
#include "storage/app/main_storage.h"
#include "storage/mail/account_storage.h"
#include "storage/mail/mail_meta_provider.h"
#include "storage/mail/mailbox_provider.h"
#include "storage/mail/sync_cache.h"
#include "storage/mail/sync_provider.h"

namespace qx {
namespace {

constexpr const char* kName = "qx::EmptyMailBoxFlow";

std::string Describe(const entity::Mailbox& mailbox) {
  return " account " + entity::LogAccountKey({mailbox.account_id, mailbox.account_kind}) + " mbox " + mailbox.Id;
}

}  // namespace

void EmptyMailBoxFlow::Start(DoneCallback completion) {
  LOG(INFO) << "Empty mailbox start." << Describe(mailbox_);
  DetachFlow::Start();
  completion_ = std::move(completion);
  const bool posted = shared::PostTaskForResult(
      shared::QX_DB, [mailbox = mailbox_] { return EmptyStore(mailbox); },
      weak_.Bind([this](const std::optional<Emptied>& emptied) { DidEmptyStore(emptied); }));
  if (!posted) DidEmptyStore(std::nullopt);
}

std::optional<EmptyMailBoxFlow::Emptied> EmptyMailBoxFlow::EmptyStore(const entity::Mailbox& mailbox) {
  storage::AccountStorage* const storage = storage::GetAccountStorage(mailbox.account_id);
  Emptied emptied;
  std::map<int64_t, std::string> remote_ids;
  if (!storage || !storage->mailmeta_provider()->GetMailRemoteIds(mailbox.Id, &remote_ids)) return std::nullopt;
  storage->mailbox_provider()->GetUidValidity(mailbox.Id, &emptied.uid_validity);
  const bool stored = storage->ExecuteInTransaction([&] {
    for (const auto& [mail_id, remote_id] : remote_ids) {
      emptied.changes.removed.push_back(mail_id);
      entity::SyncInfo deletion{.account_id = mailbox.account_id,
                                .account_kind = mailbox.account_kind,
                                .MailId = mail_id,
                                .RemoteId = remote_id,
                                .Mailbox = mailbox.Id,
                                .Type = entity::kDeleteMail};
      if (!IsListableRemoteMailbox(mailbox) || !storage::IsReplayable(deletion)) continue;
      if (!storage->sync_provider()->Insert(&deletion)) return false;
      emptied.changes.queued.push_back(std::move(deletion));
    }
    return storage->RecycleMailboxMails(mailbox.Id);
  });
  return stored ? std::optional(std::move(emptied)) : std::nullopt;
}

void EmptyMailBoxFlow::DidEmptyStore(const std::optional<Emptied>& emptied) {
  if (!emptied) return Finish(shared::MakeDatabaseError(0, kName, "The folder cannot be emptied."));
  uid_validity_ = emptied->uid_validity;
  PublishMailChanges(mailbox_.account_id, emptied->changes);
  if (!IsListableRemoteMailbox(mailbox_)) return Finish(nullptr);  // no server has it
  if (mailbox_.account_kind == entity::kImap) return ListServerMails();
  if (mailbox_.account_kind != entity::kWebmail) return Finish(nullptr);
  Finish(shared::MakeLogicError(0, kName, "Folders of webmail cannot be emptied on the server."));
}

// A set with an open end would not do: to a server "6:*" is also its last message, when that has the UID 5.
void EmptyMailBoxFlow::ListServerMails() {
  const mail::SessionInfoPtr info = CreateReceivingSessionInfo(mailbox_.account_id);
  if (!info) return Finish(MakeNoAccountError(kName));
  auto operation = std::make_shared<mail::IMAPSearchOperation>(info, priority_);
  operation->SetFolder(mailbox_.Id, uid_validity_);
  operation->SetExpression({.uids = shared::IndexSet::CreateWithRange(shared::MakeFullRange())});
  operation->SetCallback(weak_.Bind([this](const shared::ErrorPtr& error, const mail::UidResult& found) {
    if (error) return Finish(error);
    uid_validity_ = found.uid_validity;
    on_server_ = found.uids;
    EmptyFolderIMAP();
  }));
  mail::GetIMAPOperationManager()->Add(std::move(operation));
}

std::optional<shared::IndexSet> EmptyMailBoxFlow::GetUidsToDelete() const {
  shared::IndexSet uids = on_server_;
  storage::SyncCache::Changes changes;
  storage::SyncCacheManager::GetInstance()->GetOrCreateCache(mailbox_.account_id)->GetAll(&changes);
  for (const entity::SyncInfo& change : changes) {
    if (change.Type != entity::kMoveMail || change.Mailbox != mailbox_.Id) continue;
    const uint32_t uid = storage::ParseUid(change.RemoteId);
    if (uid == 0) return std::nullopt;
    uids.RemoveIndex(uid);
  }
  return uids;
}

void EmptyMailBoxFlow::EmptyFolderIMAP() {
  const std::optional<shared::IndexSet> uids = GetUidsToDelete();
  if (!uids && !std::exchange(has_waited_, true)) {
    return StartSyncUplinkLoop(mailbox_.account_id, priority_, weak_.Bind([this] { EmptyFolderIMAP(); }));
  }
  if (!uids) return Finish(shared::MakeLogicError(0, kName, "Mails that were taken out are still on their way."));
  const mail::SessionInfoPtr info = CreateReceivingSessionInfo(mailbox_.account_id);
  if (!info) return Finish(MakeNoAccountError(kName));
  VLOG(1) << "EmptyFolderIMAP";
  auto operation = std::make_shared<mail::IMAPMessagesOperation>(info, priority_);
  operation->SetFolder(mailbox_.Id, uid_validity_);
  operation->SetOperationKind(mail::MessagesKind::Delete);
  operation->SetIndexes(*uids);
  operation->SetCallback(
      weak_.Bind([this](const shared::ErrorPtr& error, const mail::MovedResult&) { Finish(error); }));
  mail::GetIMAPOperationManager()->Add(std::move(operation));
}

void EmptyMailBoxFlow::Finish(const shared::ErrorPtr& error) {
  LOG(INFO) << "Empty mailbox finish." << Describe(mailbox_);
  if (error) LOG(ERROR) << error;
  if (const DoneCallback completion = std::exchange(completion_, nullptr)) completion(error);
  DetachFlow::Finish();
}

}  // namespace qx
