/*
 * Answers what the engine asks of a mail server with the ActiveSync kind of each flow. The Make
 * methods only construct a flow and return it in a FlowOrRefusal; they start nothing. Login checks
 * run an ExchangeProbe, FindChangedFolders calls back at once, and EmptyFolder starts the uplink
 * loop of the account. Accounts without an ActiveSync configuration are passed to MailServer for
 * their login. No state is kept here between calls.
 */
#include "engine/exchange/exchange_server.h"

#include "engine/accounts/exchange_probe.h"
#include "engine/exchange/fetch_flows_active_sync.h"
#include "engine/exchange/folder_operation_flow_active_sync.h"
#include "engine/exchange/list_mail_flow_active_sync.h"
#include "engine/exchange/mail_free_active_sync.h"
#include "engine/exchange/push_service_active_sync.h"
#include "engine/exchange/send_mail_flow_active_sync.h"
#include "engine/exchange/sync_folders_flow_active_sync.h"
#include "engine/exchange/sync_local_folders_flow_active_sync.h"
#include "engine/exchange/sync_uplink_loop_active_sync.h"
#include "engine/uplink/uplink_service.h"

namespace qx {

void ExchangeServer::CheckLogin(const entity::AccountConfig& config, int priority, DoneCallback done) {
  if (!config.ActiveSyncServerConfig) return MailServer::CheckLogin(config, priority, std::move(done));
  const auto probe = std::make_shared<ExchangeProbe>();
  // The callback holds the probe, for the local pointer ends with this method; without that
  // capture nothing here would keep the probe alive until the server has answered.
  probe->CheckLogin(config.ActiveSyncServerConfig,
                    [probe, done = std::move(done)](const shared::ErrorPtr& error, const as::ServerPtr&) {
                      // With this copy in the posted task the probe lives until that task has run,
                      // even if it drops its callback first.
                      const auto ended = probe;  // not within its own callback
                      shared::PostTaskToMain([ended, done, error] { done(error); });
                    });
}

void ExchangeServer::TryNewAccount(const entity::AccountConfig& config, int priority, DoneCallback done) {
  if (!config.ActiveSyncServerConfig) return MailServer::TryNewAccount(config, priority, std::move(done));
  // Here done runs before the method returns, whereas CheckLogin posts it to the main thread, so a
  // caller must be ready for both.
  done(nullptr);  // its login was checked when the server was found
}

FlowOrRefusal<ListMailFlow> ExchangeServer::MakeListNewFlow(const entity::Mailbox& mailbox, int) {
  return {std::make_shared<ListMailFlowActiveSync>(mailbox)};
}

PushService* ExchangeServer::GetPushService() {
  return PushServiceActiveSync::GetInstance();
}

FlowOrRefusal<FetchMailFlowCommon> ExchangeServer::MakeFetchMailFlow(int64_t account, int priority) {
  return {std::make_shared<FetchMailFlowActiveSync>(account, priority)};
}

FlowOrRefusal<FetchPartFlow> ExchangeServer::MakeFetchPartFlow(const AttachmentKey& attachment, int priority) {
  return {std::make_shared<FetchPartFlowActiveSync>(attachment, priority)};
}

FlowOrRefusal<FetchMessageFlow> ExchangeServer::MakeFetchMessageFlow(const entity::MailKey& mail, int priority) {
  return {std::make_shared<FetchMessageFlowActiveSync>(mail, priority)};
}

FlowOrRefusal<SyncUplinkLoop> ExchangeServer::MakeUplinkLoop(const entity::AccountKey& account, int priority) {
  return {std::make_shared<SyncUplinkLoopActiveSync>(account, priority)};
}

FlowOrRefusal<SendMailFlow> ExchangeServer::MakeSendMailFlow(const entity::MailPtr& mail) {
  return {std::make_shared<SendMailFlowActiveSync>(mail)};
}

// The server tells of each folder only when it is asked for it.
void ExchangeServer::FindChangedFolders(const entity::Mailboxes& mailboxes, bool all, int,
                                        const ChangedFolders& callback) {
  // With all set, every given mailbox is reported as changed, otherwise none: of three mailboxes,
  // three or zero. The callback runs before this method returns, without asking the server.
  callback(nullptr, all ? mailboxes : entity::Mailboxes());
}

FlowOrRefusal<SyncFoldersFlow> ExchangeServer::MakeSyncFoldersFlow(int64_t account, int) {
  return {std::make_shared<SyncFoldersFlowActiveSync>(account)};
}

FlowOrRefusal<SyncLocalFoldersFlow> ExchangeServer::MakeSyncLocalFoldersFlow(int64_t account, int) {
  return {std::make_shared<SyncLocalFoldersFlowActiveSync>(account)};
}

FlowOrRefusal<FolderOperationFlow> ExchangeServer::MakeFolderOperationFlow(const entity::AccountMeta& account,
                                                                           int priority) {
  return {std::make_shared<FolderOperationFlowActiveSync>(account, priority)};
}

// All of its mails are known here, and their deletion is queued.
void ExchangeServer::EmptyFolder(const entity::Mailbox& mailbox, int priority, DoneCallback done) {
  // Only the account of the mailbox is used, so the loop is started for the whole account and not
  // for this folder alone. Its callback takes no argument, so done has no error to pass on.
  StartSyncUplinkLoop(mailbox.account_id, priority, [done = std::move(done)] { done(nullptr); });
}

FlowOrRefusal<MailFreeFlow> ExchangeServer::MakeFreeFlow(const entity::AccountKey& account) {
  return {std::make_shared<MailFreeFlowActiveSync>(account)};
}

FlowOrRefusal<MailFreeDelete> ExchangeServer::MakeFreeDelete(MailSpaceContext* context) {
  return {std::make_shared<ActiveSyncMailFreeDelete>(context)};
}

}  // namespace qx
