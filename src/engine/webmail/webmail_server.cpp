/*
 * Serves accounts whose mail lies on a webmail server, either by building the flow that does a job
 * or by asking rorav::Core directly. Most factory methods only wrap a new flow; those that list
 * mails or folders first refuse when Core knows no server. Marking a folder read and emptying it
 * take several steps, because the server acts on the whole folder: each first compares what is
 * known here with what the server holds, and does nothing there when the two differ. Callbacks
 * carry copies of what they need and none captures this, so they do not depend on the life of the
 * object.
 */
#include "engine/webmail/webmail_server.h"

#include <charconv>

#include "engine/uplink/uplink_service.h"
#include "engine/webmail/automator_forward_rorav.h"
#include "engine/webmail/bring_home_rorav.h"
#include "engine/webmail/fetch_data_flows.h"
#include "engine/webmail/fetch_mail_flow_rorav.h"
#include "engine/webmail/folder_operation_flow_rorav.h"
#include "engine/webmail/free_space_rorav.h"
#include "engine/webmail/list_mail_flow_rorav.h"
#include "engine/webmail/push_service_rorav.h"
#include "engine/webmail/search_flows_rorav.h"
#include "engine/webmail/sync_downlink_flow_rorav.h"
#include "engine/webmail/sync_folders_flow_rorav.h"
#include "engine/webmail/sync_local_folders_flow_rorav.h"
#include "engine/webmail/sync_uplink_import_mail_flow_rorav.h"
#include "engine/webmail/sync_uplink_loop_rorav.h"
#include "engine/webmail/update_spam_mail_info_flow_rorav.h"
#include "engine/webmail/write_flows_rorav.h"
#include "entity/migration_context.h"
#include "protocol/rorav/core.h"
#include "shared/thread_manager.h"
#include "storage/mail/sync_cache.h"

namespace qx {
namespace {

// What is asked for again and again: null when there is a server.
shared::ErrorPtr RefuseWithoutServer() {
  if (rorav::Core::GetInstance()->HasServer()) return nullptr;
  return shared::MakeLogicError(0, "qx::WebmailServer", "No webmail server is known.");
}

}  // namespace

void WebmailServer::CheckLogin(const entity::AccountConfig& config, int priority, DoneCallback done) {
  // Without a config for this server the base class does the check, so the pointer may be
  // dereferenced below. The user and password come from the config that was passed in, not from a
  // stored account.
  if (!config.RoravServerConfig) return MailServer::CheckLogin(config, priority, std::move(done));
  rorav::Core::GetInstance()->Verify(
      config.RoravServerConfig->user, config.RoravServerConfig->pass, true,
      [done = std::move(done)](const auto&, const shared::ErrorPtr& error, const auto&) { done(error); });
}

PushService* WebmailServer::GetPushService() {
  return PushServiceRorav::GetInstance();
}

FlowOrRefusal<ListMailFlow> WebmailServer::MakeListNewFlow(const entity::Mailbox& mailbox, int priority) {
  // A refusal is returned with the flow left empty, so the caller has to look at it before using
  // the flow.
  if (const auto refusal = RefuseWithoutServer()) return {.refusal = refusal};
  return {std::make_shared<ListMailFlowRorav>(mailbox, priority)};
}

FlowOrRefusal<ListMailFlow> WebmailServer::MakeListOldFlow(const entity::Mailbox& mailbox, int priority) {
  if (const auto refusal = RefuseWithoutServer()) return {.refusal = refusal};
  // Built exactly as in MakeListNewFlow: nothing given to the flow here tells it whether new or
  // old mails are wanted.
  return {std::make_shared<ListMailFlowRorav>(mailbox, priority)};
}

FlowOrRefusal<BringHomeQueue> WebmailServer::MakeBringHomeQueue(entity::Mailboxes mailboxes, DoneCallback done) {
  return {std::make_shared<BringHomeRorav>(std::move(mailboxes), std::move(done))};
}

FlowOrRefusal<FetchMailFlowCommon> WebmailServer::MakeFetchMailFlow(int64_t account, int priority) {
  return {std::make_shared<FetchMailFlowRorav>(account, priority)};
}

FlowOrRefusal<FetchPartFlow> WebmailServer::MakeFetchPartFlow(const AttachmentKey& attachment, int) {
  return {std::make_shared<FetchPartFlowRorav>(attachment)};
}

FlowOrRefusal<FetchMessageFlow> WebmailServer::MakeFetchMessageFlow(const entity::MailKey& mail, int) {
  return {std::make_shared<FetchMessageFlowRorav>(mail)};
}

FlowOrRefusal<SyncUplinkLoop> WebmailServer::MakeUplinkLoop(const entity::AccountKey& account, int priority) {
  return {std::make_shared<SyncUplinkLoopRorav>(account, priority)};
}

// The server can mark only the whole folder. So it is asked for its newest mail before: when that is not here yet,
// nobody has seen it.
void WebmailServer::MarkAllRead(const entity::Mailbox& mailbox, int) {
  using Ids = std::vector<std::string>;
  // from_chars leaves the 0 in place when the id does not begin with a number or the number does
  // not fit. So "12" gives 12, while "" and "abc" give 0 and end the method before anything is
  // sent.
  int32_t folder = 0;
  std::from_chars(mailbox.Id.data(), mailbox.Id.data() + mailbox.Id.size(), folder);
  if (folder <= 0) return;
  // Runs last, with those of the listed ids that are not stored here. A single unknown id stops
  // it: if the newest mail on the server is B and only A is here, marking would make B read
  // unseen.
  const auto mark = [account = mailbox.account_id, folder](const Ids& unknown) {
    if (unknown.empty()) rorav::Core::GetInstance()->MarkAllRead(account, folder, [](const shared::ErrorPtr&) {});
  };
  rorav::Core::GetInstance()->ListMessages(
      mailbox.account_id, {.folders = {folder}, .descending = true, .limit = 1},
      [mailbox, mark](const shared::ErrorPtr& error, const Ids& newest) {
        // After a failed listing nothing is known about the newest mail, and an empty folder has
        // nothing to mark.
        if (error || newest.empty()) return;
        shared::PostTaskForResult(
            shared::QX_DB, [mailbox, newest] { return ListMailFlowRorav::FindUnknown(mailbox, newest); }, mark);
      });
}

void WebmailServer::ReportSpam(const entity::MailMetas& mails, bool spam, DoneCallback done) {
  // Also guards front() below. The account of the first mail is used for the whole list, so the
  // mails must belong to one account.
  if (mails.empty()) return done(nullptr);
  UpdateSpamMailInfoFlowRorav().Start(spam, mails.front()->account_id, mails, std::move(done));
}

std::shared_ptr<SyncUplinkImportMailFlow> WebmailServer::MakeImportedMailsFlow(
    const entity::AccountKey& account, const entity::AccountMigrationContext& context) {
  return std::make_shared<SyncUplinkImportMailFlowRorav>(account, context.serverFolders);
}

FlowOrRefusal<SendMailFlow> WebmailServer::MakeSendMailFlow(const entity::MailPtr& mail) {
  return {std::make_shared<SendMailFlowRorav>(mail)};
}

FlowOrRefusal<AutomatorRunner> WebmailServer::MakeForwardRunner(const entity::AccountKey& account,
                                                                const entity::Automator& job) {
  return {std::make_shared<AutomatorForwardRORAV>(account, job)};
}

FlowOrRefusal<SyncFoldersFlow> WebmailServer::MakeSyncFoldersFlow(int64_t account, int) {
  if (const auto refusal = RefuseWithoutServer()) return {.refusal = refusal};
  return {std::make_shared<SyncFoldersFlowRorav>(account)};
}

FlowOrRefusal<SyncLocalFoldersFlow> WebmailServer::MakeSyncLocalFoldersFlow(int64_t account, int) {
  return {std::make_shared<SyncLocalFoldersFlowRorav>(account)};
}

FlowOrRefusal<SyncDownlinkStep> WebmailServer::MakeSyncStatesFlow(const entity::Mailbox& mailbox,
                                                                  std::vector<int64_t> mails, int) {
  // Neither flow nor refusal: there is nothing to do. An empty list must not reach the flow,
  // because MakeSyncFolderFlow uses just that to ask for a folder without naming mails.
  if (mails.empty()) return {};
  return {std::make_shared<SyncDownlinkFlowRorav>(mailbox, std::move(mails))};
}

FlowOrRefusal<SyncDownlinkStep> WebmailServer::MakeSyncFolderFlow(const entity::Mailbox& mailbox, int) {
  return {std::make_shared<SyncDownlinkFlowRorav>(mailbox, std::vector<int64_t>())};
}

FlowOrRefusal<FolderOperationFlow> WebmailServer::MakeFolderOperationFlow(const entity::AccountMeta& account, int) {
  return {std::make_shared<FolderOperationFlowRorav>(account)};
}

// What the user has moved out of it lies there until the server hears of it.
void WebmailServer::EmptyFolder(const entity::Mailbox& mailbox, int priority, DoneCallback done) {
  // The queued changes are sent first, and the check waits for the end of that loop. Its callback
  // brings no error, so only the queue can tell whether the moves have gone through.
  StartSyncUplinkLoop(mailbox.account_id, priority, [mailbox, done = std::move(done)] {
    const auto queue = storage::SyncCacheManager::GetInstance()->GetOrCreateCache(mailbox.account_id);
    // The server would delete such mails with the rest of the folder. If the user moved mail A out
    // and A is still queued, the call ends with an error and the folder on the server stays as it
    // is.
    if (!queue->GetLeavingRemoteIds(mailbox.Id).empty()) {
      return done(shared::MakeLogicError(0, "qx::WebmailServer", "Mails that were taken out are still on their way."));
    }
    rorav::Core::GetInstance()->EmptyFolder(mailbox.account_id, mailbox.Id, done);
  });
}

FlowOrRefusal<SearchServerFlow> WebmailServer::MakeSearchFlow(int64_t account,
                                                              const cache::SearchMailCondition& condition, int) {
  return {std::make_shared<SearchServerFlowRorav>(account, condition)};
}

FlowOrRefusal<ListServerMails> WebmailServer::MakeListFoundFlow(int64_t account, int priority) {
  return {std::make_shared<ListServerMailsRorav>(account, priority)};
}

FlowOrRefusal<MailboxSpaceGetter> WebmailServer::MakeSpaceGetter(MailSpaceContext* context, MailboxSpaceEntry* entry) {
  return {std::make_shared<RORAVMailboxSpaceGetter>(context, entry)};
}

FlowOrRefusal<MailFreePrepare> WebmailServer::MakeFreePrepare(MailSpaceContext* context, MailboxSpaceEntry* entry) {
  return {std::make_shared<RORAVMailFreePrepare>(context, entry)};
}

FlowOrRefusal<MailFreeFlow> WebmailServer::MakeFreeFlow(const entity::AccountKey& account) {
  return {std::make_shared<MailFreeFlowRorav>(account)};
}

FlowOrRefusal<MailFreeDelete> WebmailServer::MakeFreeDelete(MailSpaceContext* context) {
  return {std::make_shared<RORAVMailFreeDelete>(context)};
}

}  // namespace qx
