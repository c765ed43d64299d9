/*
 * Serves the engine's requests for accounts whose mail is read by IMAP. Most methods only
 * construct the flow for the request and hand it back inside a FlowOrRefusal, so running it is
 * left to the caller. The others act at once: they put an operation into the common IMAP operation
 * manager, start a job or flow of their own, or pass the request to an object that the FlowManager
 * holds. Nothing is remembered here between calls; what an earlier look at the server found comes
 * from IMAPUidRegistry.
 */
#include "engine/imap/imap_server.h"

#include "engine/frame/flow_manager.h"
#include "engine/imap/agreed_mailboxes.h"
#include "engine/imap/automator_forward_imap.h"
#include "engine/imap/empty_folder_flow_imap.h"
#include "engine/imap/fetch_mail_flow_imap.h"
#include "engine/imap/fetch_message_flow_imap.h"
#include "engine/imap/fetch_part_flow_imap.h"
#include "engine/imap/folder_operation_flow_imap.h"
#include "engine/imap/imap_jobs.h"
#include "engine/imap/imap_uid_registry.h"
#include "engine/imap/list_all_imap_mails_task_queue.h"
#include "engine/imap/list_mail_flow_imap.h"
#include "engine/imap/list_server_mails_imap.h"
#include "engine/imap/mail_free_delete_imap.h"
#include "engine/imap/mail_free_flow_imap.h"
#include "engine/imap/mail_free_prepare_imap.h"
#include "engine/imap/mailbox_space_getter_imap.h"
#include "engine/imap/push_service_imap.h"
#include "engine/imap/search_server_flow_imap.h"
#include "engine/imap/sync_downlink_folder_flow_imap.h"
#include "engine/imap/sync_downlink_mail_flow_imap.h"
#include "engine/imap/sync_folders_flow_imap.h"
#include "engine/imap/sync_local_folders_flow_imap.h"
#include "engine/imap/sync_uplink_loop_imap.h"
#include "engine/sending/send_mail_flow.h"
#include "entity/account_traits.h"
#include "model/lookup/session_info.h"
#include "platform/base/log.h"
#include "protocol/base/operation_manager.h"

namespace qx {

// The session is built from the given config and not looked up by an account id, so settings that
// are not stored yet can be tried. A config without an IMAP server is left to the base class. The
// error of the operation goes to done as it is, null when the login worked.
void ImapServer::CheckLogin(const entity::AccountConfig& config, int priority, DoneCallback done) {
  const entity::IMAPServerConfig* const server = entity::GetImapServer(config);
  if (!server) return MailServer::CheckLogin(config, priority, std::move(done));
  auto operation = std::make_shared<mail::IMAPCheckAccountOperation>(CreateIMAPSessionInfo(*server), priority);
  operation->SetCallback([done = std::move(done)](const shared::ErrorPtr& error, mail::Nothing) { done(error); });
  mail::GetIMAPOperationManager()->Add(std::move(operation));
}

// One that lets the user in and shows no folders is of no use.
void ImapServer::TryNewAccount(const entity::AccountConfig& config, int priority, DoneCallback done) {
  // Lists the folders, which needs a working login as well, so one operation tries both.
  const entity::IMAPServerConfig* const server = entity::GetImapServer(config);
  if (!server) return MailServer::TryNewAccount(config, priority, std::move(done));
  auto operation = std::make_shared<mail::IMAPFetchFoldersOperation>(CreateIMAPSessionInfo(*server), priority);
  operation->SetCallback([done = std::move(done)](const shared::ErrorPtr& error, const std::vector<mail::IMAPFolder>&) {
    // Only the code of the error is kept; its domain and text are replaced, so that the caller can
    // tell this step from others that fail.
    if (error) return done(shared::MakeNetError(error->code, "imap", "prefetch imap folders failed."));
    LOG(INFO) << "Prefetch imap folders ok.";
    done(nullptr);
  });
  mail::GetIMAPOperationManager()->Add(std::move(operation));
}

// The flow is not told here that it is for new mails: MakeListOldFlow constructs the same type
// from the same arguments, and the direction has to come from the way the caller uses it.
FlowOrRefusal<ListMailFlow> ImapServer::MakeListNewFlow(const entity::Mailbox& mailbox, int priority) {
  return {std::make_shared<ListMailFlowIMAP>(mailbox, priority)};
}

FlowOrRefusal<ListMailFlow> ImapServer::MakeListOldFlow(const entity::Mailbox& mailbox, int priority) {
  return {std::make_shared<ListMailFlowIMAP>(mailbox, priority)};
}

// Unlike the flows, the queue takes its callback when it is constructed, and both arguments are
// moved into it.
FlowOrRefusal<BringHomeQueue> ImapServer::MakeBringHomeQueue(entity::Mailboxes mailboxes, DoneCallback done) {
  return {std::make_shared<ListAllImapMailsTaskQueue>(std::move(mailboxes), std::move(done))};
}

// A single instance for all IMAP accounts. The caller gets a plain pointer and does not own it.
PushService* ImapServer::GetPushService() {
  return PushServiceIMAP::GetInstance();
}

FlowOrRefusal<FetchMailFlowCommon> ImapServer::MakeFetchMailFlow(int64_t account, int priority) {
  return {std::make_shared<FetchMailFlowIMAP>(account, priority)};
}

FlowOrRefusal<FetchPartFlow> ImapServer::MakeFetchPartFlow(const AttachmentKey& attachment, int priority) {
  return {std::make_shared<FetchPartFlowIMAP>(attachment, priority)};
}

FlowOrRefusal<FetchMessageFlow> ImapServer::MakeFetchMessageFlow(const entity::MailKey& mail, int priority) {
  return {std::make_shared<FetchMessageFlowImap>(mail, priority)};
}

FlowOrRefusal<SyncUplinkLoop> ImapServer::MakeUplinkLoop(const entity::AccountKey& account, int priority) {
  return {std::make_shared<SyncUplinkLoopImap>(account, priority)};
}

// Up to the last one that the client has seen there.
void ImapServer::MarkAllRead(const entity::Mailbox& mailbox, int priority) {
  // The registry's pointer leads into its map, so it is used up within this call and not captured
  // for later.
  const mail::SessionInfoPtr info = CreateReceivingSessionInfo(mailbox.account_id);
  const mail::UidResult* const seen = FlowManager::GetInstance()->Get<IMAPUidRegistry>()->Find(mailbox);
  // Without a session, or before the mailbox has been looked at, nothing happens and nobody is
  // told. The test for emptiness also guards back() below, which needs at least one range.
  if (!info || !seen || seen->uids.IsEmpty()) return;
  auto operation = std::make_shared<mail::IMAPStoreFlagsOperation>(info, priority);
  // Uids mean something only together with the validity under which they were listed, so the one
  // from the same look goes along.
  operation->SetFolder(mailbox.Id, seen->uid_validity);
  // One range from 1 keeps the command short however many gaps there are: with 3, 5 and 9 known it
  // covers 1 to 9, and IMAP passes over uids that have no message. A message that came after the
  // last look lies above the range and stays unread.
  operation->SetIndexes(shared::IndexSet::CreateWithRange({1, seen->uids.AllRanges().back().End() - 1}));
  operation->SetFlags(mail::kSeen);
  mail::GetIMAPOperationManager()->Add(std::move(operation));
}

// IMAP itself sends no mail, so this one goes out by SMTP.
FlowOrRefusal<SendMailFlow> ImapServer::MakeSendMailFlow(const entity::MailPtr& mail) {
  return {std::make_shared<SendMailFlowSMTP>(mail)};
}

FlowOrRefusal<AutomatorRunner> ImapServer::MakeForwardRunner(const entity::AccountKey& account,
                                                             const entity::Automator& job) {
  return {std::make_shared<AutomatorForwardIMAP>(account, job)};
}

void ImapServer::UploadMessage(const entity::Mailbox& mailbox, const std::string& path, int64_t received, int priority,
                               DoneCallback done) {
  // The callback holds the job, which keeps it alive after this method has returned. Whoever drops
  // that capture must find the job another owner.
  const auto job = std::make_shared<IMAPAppendMailJob>(mailbox.account_id, priority);
  // What the server tells of the appended message is not passed on; the caller learns only whether
  // it worked.
  const auto did_append = [job, done = std::move(done)](const shared::ErrorPtr& error, const mail::AppendResult&) {
    done(error);
  };
  job->Run(path, mailbox.Id, 0, did_append, received);
}

void ImapServer::ReadNewestMails(const entity::Mailbox& mailbox, int priority, NewestMails callback) {
  // Held by its own callback, as in UploadMessage.
  const auto job = std::make_shared<IMAPReadNewestJob>(priority);
  job->Run(mailbox.account_id, mailbox.Id,
           [job, mailbox, callback](const shared::ErrorPtr& error, const mail::MessagesResult& found) {
             // A failure is logged but does not end the call: the callback runs in either case and
             // gets the error together with the mails that were found. It must look at the error
             // before it takes an empty list for an empty mailbox.
             if (error) LOG(WARNING) << "The newest mails of " << mailbox << " are not known: " << error;
             entity::MailMetas mails;
             for (const auto& message : found.messages) {
               // Each message is converted to a full mail, of which only the meta is kept. Nothing
               // is stored here.
               mails.push_back(message->ToMail({mailbox.account_id, mailbox.account_kind}, mailbox.Id)->meta);
             }
             callback(error, mails);
           });
}

FlowOrRefusal<SyncDownlinkStep> ImapServer::MakeSyncStatesFlow(const entity::Mailbox& mailbox,
                                                               std::vector<int64_t> mails, int priority) {
  return {std::make_shared<SyncDownlinkMailFlowIMAP>(mailbox, std::move(mails), priority)};
}

FlowOrRefusal<SyncDownlinkStep> ImapServer::MakeSyncFolderFlow(const entity::Mailbox& mailbox, int priority) {
  return {std::make_shared<SyncDownlinkFolderFlowIMAP>(mailbox, priority)};
}

void ImapServer::FindChangedFolders(const entity::Mailboxes& mailboxes, bool all, int priority,
                                    const ChangedFolders& callback) {
  // The comparison is left to the one AgreedMailboxes object that the FlowManager holds, and the
  // answer comes through the callback.
  FlowManager::GetInstance()->Get<AgreedMailboxes>()->FindChanged(mailboxes, all, priority, callback);
}

// On one connection they would take it from each other, and open their folder again with each step.
size_t ImapServer::CountMailboxesAtOnce(int64_t account) {
  // An account without session info counts as one, not as zero, so that a caller who divides its
  // work by this number still gets on.
  const mail::SessionInfoPtr info = CreateReceivingSessionInfo(account);
  return info ? mail::GetIMAPOperationManager()->CountBackgroundSessions(*info) : 1;
}

FlowOrRefusal<SyncFoldersFlow> ImapServer::MakeSyncFoldersFlow(int64_t account, int priority) {
  return {std::make_shared<SyncFoldersFlowIMAP>(account, priority)};
}

FlowOrRefusal<SyncLocalFoldersFlow> ImapServer::MakeSyncLocalFoldersFlow(int64_t account, int priority) {
  return {std::make_shared<SyncLocalFoldersFlowIMAP>(account, priority)};
}

FlowOrRefusal<FolderOperationFlow> ImapServer::MakeFolderOperationFlow(const entity::AccountMeta& account,
                                                                       int priority) {
  return {std::make_shared<FolderOperationFlowImap>(account, priority)};
}

void ImapServer::EmptyFolder(const entity::Mailbox& mailbox, int priority, DoneCallback done) {
  // The only pointer held here is gone when the statement ends, so from then on the flow has to be
  // kept alive by what Start sets up.
  std::make_shared<EmptyFolderFlowImap>(mailbox, priority)->Start(std::move(done));
}

FlowOrRefusal<SearchServerFlow> ImapServer::MakeSearchFlow(int64_t account, const cache::SearchMailCondition& condition,
                                                           int priority) {
  return {std::make_shared<SearchServerFlowImap>(account, condition, priority)};
}

FlowOrRefusal<ListServerMails> ImapServer::MakeListFoundFlow(int64_t account, int priority) {
  return {std::make_shared<ListServerMailsImap>(account, priority)};
}

FlowOrRefusal<MailboxSpaceGetter> ImapServer::MakeSpaceGetter(MailSpaceContext* context, MailboxSpaceEntry* entry) {
  // Context and entry are handed on as plain pointers: they are neither taken over nor tested for
  // null here, so the caller answers for both. The same goes for MakeFreePrepare and
  // MakeFreeDelete.
  return {std::make_shared<IMAPMailboxSpaceGetter>(context, entry)};
}

FlowOrRefusal<MailFreePrepare> ImapServer::MakeFreePrepare(MailSpaceContext* context, MailboxSpaceEntry* entry) {
  return {std::make_shared<IMAPMailFreePrepare>(context, entry)};
}

FlowOrRefusal<MailFreeFlow> ImapServer::MakeFreeFlow(const entity::AccountKey& account) {
  return {std::make_shared<MailFreeFlowImap>(account)};
}

FlowOrRefusal<MailFreeDelete> ImapServer::MakeFreeDelete(MailSpaceContext* context) {
  return {std::make_shared<IMAPMailFreeDelete>(context)};
}

}  // namespace qx
