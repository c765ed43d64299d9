#include "engine/folders/sync_local_folders_flow.h"

#include "engine/folders/mailbox_util.h"
#include "engine/frame/flow_scheduler.h"
#include "engine/rules/rule_folders.h"
#include "model/cache/cache_manager.h"
#include "model/cache/mailbox_cache.h"
#include "platform/base/command_line.h"
#include "platform/base/log.h"
#include "shared/thread_manager.h"

namespace qx {

void SyncLocalFoldersFlow::AddCallback(SyncLocalFoldersCallback callback) {
  if (callback) callbacks_.push_back(std::move(callback));
}

void SyncLocalFoldersFlow::Start() {
  LOG(INFO) << "Sync local folders start, account " << account_id_;
  if (platform::CommandLine::ForProcess().Has("no-migration-uplink")) return Finish(false, nullptr);
  GetAllMailbox();
}

void SyncLocalFoldersFlow::GetAllMailbox() {
  storage::MailboxUtil::GetMailboxs(
      account_id_, weak_.Bind([this](const entity::Mailboxes& mailboxes) { DidGetAllMailbox(mailboxes); }));
}

void SyncLocalFoldersFlow::DidGetAllMailbox(const entity::Mailboxes& mailboxes) {
  const cache::MailboxCache* const cache = cache::GetMailboxCache(account_id_);
  if (!cache) return Finish(false, MakeNoAccountError("qx::SyncLocalFoldersFlow"));
  entity::Mailboxes local;
  for (const entity::Mailbox& mailbox : mailboxes) {
    if (mailbox.SyncState != entity::kNotOnServer) continue;
    if (cache->IsRefused(mailbox.Id)) {
      LOG(WARNING) << "Sync local folders skip " << mailbox;
    } else {
      local.push_back(mailbox);
    }
  }
  if (local.empty()) return Finish(false, nullptr);
  DoSyncLocalFolders(local);
}

void SyncLocalFoldersFlow::GiveUp(const entity::Mailbox& mailbox) {
  LOG(WARNING) << "The server refuses " << mailbox;
  if (cache::MailboxCache* const cache = cache::GetMailboxCache(account_id_)) cache->SetRefused(mailbox.Id);
  RemoveRulesMailbox(mailbox);
}

void SyncLocalFoldersFlow::Finish(bool created_any, const shared::ErrorPtr& error) {
  if (error) LOG(ERROR) << "Sync local folders failure, error " << error << ", account " << account_id_;
  LOG(INFO) << "Sync local folders finish, account " << account_id_;
  for (SyncLocalFoldersCallback& callback : std::exchange(callbacks_, {})) {
    shared::PostTaskToMain(
        [callback = std::move(callback), id = account_id_, created_any, error] { callback(id, created_any, error); });
  }
  Complete();
}

}  // namespace qx
