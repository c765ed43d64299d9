#include "engine/folders/empty_mailbox_flow.h"

#include "engine/frame/mail_server.h"
#include "engine/server_ids/mail_changes.h"
#include "model/lookup/listable_mailbox.h"
#include "platform/base/log.h"
#include "shared/thread_manager.h"
#include "storage/app/main_storage.h"
#include "storage/mail/account_storage.h"
#include "storage/mail/mail_meta_provider.h"
#include "storage/mail/mailbox_provider.h"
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
  mailbox_.UidValid = emptied->uid_validity;
  PublishMailChanges(mailbox_.account_id, emptied->changes);
  if (!IsListableRemoteMailbox(mailbox_)) return Finish(nullptr);  // no server has it
  MailServer::Of(mailbox_.account_kind)
      ->EmptyFolder(mailbox_, priority_, weak_.Bind([this](const shared::ErrorPtr& error) { Finish(error); }));
}

void EmptyMailBoxFlow::Finish(const shared::ErrorPtr& error) {
  LOG(INFO) << "Empty mailbox finish." << Describe(mailbox_);
  if (error) LOG(ERROR) << error;
  if (const DoneCallback completion = std::exchange(completion_, nullptr)) completion(error);
  DetachFlow::Finish();
}

}  // namespace qx
