/*
 * Declares the IMAP side of the engine's MailServer interface, through which callers work with an
 * account without knowing its protocol. The Make methods return an object for the caller to run,
 * wrapped so that a server can also refuse; the void methods begin their work themselves and,
 * where they take a callback, report through it.
 */
#pragma once

#include "engine/frame/mail_server.h"

namespace qx {

// Adds no fields to its base, and each request names its account or mailbox in the arguments, so
// one object can serve many accounts.
class ImapServer final : public MailServer {
 public:
  // This and TryNewAccount take a config in place of an account id, and fall back to the base
  // class when it has no IMAP server.
  void CheckLogin(const entity::AccountConfig& config, int priority, DoneCallback done) override;
  void TryNewAccount(const entity::AccountConfig& config, int priority, DoneCallback done) override;
  FlowOrRefusal<ListMailFlow> MakeListNewFlow(const entity::Mailbox& mailbox, int priority) override;
  FlowOrRefusal<ListMailFlow> MakeListOldFlow(const entity::Mailbox& mailbox, int priority) override;
  FlowOrRefusal<BringHomeQueue> MakeBringHomeQueue(entity::Mailboxes mailboxes, DoneCallback done) override;
  PushService* GetPushService() override;
  FlowOrRefusal<FetchMailFlowCommon> MakeFetchMailFlow(int64_t account, int priority) override;
  FlowOrRefusal<FetchPartFlow> MakeFetchPartFlow(const AttachmentKey& attachment, int priority) override;
  FlowOrRefusal<FetchMessageFlow> MakeFetchMessageFlow(const entity::MailKey& mail, int priority) override;
  FlowOrRefusal<SyncUplinkLoop> MakeUplinkLoop(const entity::AccountKey& account, int priority) override;
  // Takes no callback: neither success nor failure is reported to the caller.
  void MarkAllRead(const entity::Mailbox& mailbox, int priority) override;
  FlowOrRefusal<SendMailFlow> MakeSendMailFlow(const entity::MailPtr& mail) override;
  FlowOrRefusal<AutomatorRunner> MakeForwardRunner(const entity::AccountKey& account,
                                                   const entity::Automator& job) override;
  void UploadMessage(const entity::Mailbox& mailbox, const std::string& path, int64_t received, int priority,
                     DoneCallback done) override;
  // The callback gets error and mails together, and the list may be empty because of the error.
  void ReadNewestMails(const entity::Mailbox& mailbox, int priority, NewestMails callback) override;
  FlowOrRefusal<SyncDownlinkStep> MakeSyncStatesFlow(const entity::Mailbox& mailbox, std::vector<int64_t> mails,
                                                     int priority) override;
  FlowOrRefusal<SyncDownlinkStep> MakeSyncFolderFlow(const entity::Mailbox& mailbox, int priority) override;
  void FindChangedFolders(const entity::Mailboxes& mailboxes, bool all, int priority,
                          const ChangedFolders& callback) override;
  // At least one mailbox is allowed even when the account has no session info.
  size_t CountMailboxesAtOnce(int64_t account) override;
  FlowOrRefusal<SyncFoldersFlow> MakeSyncFoldersFlow(int64_t account, int priority) override;
  FlowOrRefusal<SyncLocalFoldersFlow> MakeSyncLocalFoldersFlow(int64_t account, int priority) override;
  FlowOrRefusal<FolderOperationFlow> MakeFolderOperationFlow(const entity::AccountMeta& account, int priority) override;
  // Starts its flow itself, unlike the Make methods around it.
  void EmptyFolder(const entity::Mailbox& mailbox, int priority, DoneCallback done) override;
  FlowOrRefusal<SearchServerFlow> MakeSearchFlow(int64_t account, const cache::SearchMailCondition& condition,
                                                 int priority) override;
  FlowOrRefusal<ListServerMails> MakeListFoundFlow(int64_t account, int priority) override;
  FlowOrRefusal<MailboxSpaceGetter> MakeSpaceGetter(MailSpaceContext* context, MailboxSpaceEntry* entry) override;
  FlowOrRefusal<MailFreePrepare> MakeFreePrepare(MailSpaceContext* context, MailboxSpaceEntry* entry) override;
  FlowOrRefusal<MailFreeFlow> MakeFreeFlow(const entity::AccountKey& account) override;
  FlowOrRefusal<MailFreeDelete> MakeFreeDelete(MailSpaceContext* context) override;
};

}  // namespace qx
