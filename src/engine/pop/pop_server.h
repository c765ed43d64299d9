/*
 * Answers the engine's questions about what a POP3 account can do: some get a flow, others an
 * empty value. What is empty here has no counterpart in the protocol, such as folders, read states
 * and search, or is covered by the listing of new mails.
 */
#pragma once

#include "engine/frame/mail_server.h"

namespace qx {

// A POP3 server has one folder and gives whole messages; nothing else of it can be asked or told. So much is done by a
// listing, or only here, and asks for no flow.
class PopServer final : public MailServer {
 public:
  void CheckLogin(const entity::AccountConfig& config, int priority, DoneCallback done) override;
  void TryNewAccount(const entity::AccountConfig& config, int priority, DoneCallback done) override;
  FlowOrRefusal<ListMailFlow> MakeListNewFlow(const entity::Mailbox& mailbox, int priority) override;
  // There is no separate listing of old mails: the one for new mails looks at the server's whole
  // list and brings what was never stored.
  FlowOrRefusal<ListMailFlow> MakeListOldFlow(const entity::Mailbox&, int) override { return {}; }
  FlowOrRefusal<BringHomeQueue> MakeBringHomeQueue(entity::Mailboxes, DoneCallback) override { return {}; }
  PushService* GetPushService() override;
  FlowOrRefusal<FetchMailFlowCommon> MakeFetchMailFlow(int64_t account, int priority) override;
  FlowOrRefusal<FetchPartFlow> MakeFetchPartFlow(const AttachmentKey& attachment, int priority) override;
  FlowOrRefusal<FetchMessageFlow> MakeFetchMessageFlow(const entity::MailKey& mail, int priority) override;
  // Read states and moves cannot be told to a POP3 server, so there is nothing to send up.
  FlowOrRefusal<SyncUplinkLoop> MakeUplinkLoop(const entity::AccountKey&, int) override { return {}; }
  FlowOrRefusal<SendMailFlow> MakeSendMailFlow(const entity::MailPtr& mail) override;
  FlowOrRefusal<AutomatorRunner> MakeForwardRunner(const entity::AccountKey& account,
                                                   const entity::Automator& job) override;
  // Nor can states be fetched: a message on the server carries none.
  FlowOrRefusal<SyncDownlinkStep> MakeSyncStatesFlow(const entity::Mailbox&, std::vector<int64_t>, int) override {
    return {};
  }
  FlowOrRefusal<SyncDownlinkStep> MakeSyncFolderFlow(const entity::Mailbox&, int) override { return {}; }
  FlowOrRefusal<SyncFoldersFlow> MakeSyncFoldersFlow(int64_t, int) override { return {}; }
  FlowOrRefusal<SyncLocalFoldersFlow> MakeSyncLocalFoldersFlow(int64_t, int) override { return {}; }
  FlowOrRefusal<FolderOperationFlow> MakeFolderOperationFlow(const entity::AccountMeta& account, int priority) override;
  // Reports success at once without touching the server. The callback must still be called, or the
  // caller would wait for it.
  void EmptyFolder(const entity::Mailbox&, int, DoneCallback done) override { done(nullptr); }
  FlowOrRefusal<SearchServerFlow> MakeSearchFlow(int64_t, const cache::SearchMailCondition&, int) override {
    return {};
  }
  FlowOrRefusal<MailFreeFlow> MakeFreeFlow(const entity::AccountKey& account) override;
  FlowOrRefusal<MailFreeDelete> MakeFreeDelete(MailSpaceContext* context) override;
};

}  // namespace qx
