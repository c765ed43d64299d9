#pragma once

#include "engine/frame/mail_server.h"

namespace qx {

// Mail of an office, over ActiveSync. Each folder has a key: the server tells what has happened there since it was
// given out, so a listing brings everything, and whoever speaks of a folder waits for his turn (account_turns.h).
class ExchangeServer final : public MailServer {
 public:
  void CheckLogin(const entity::AccountConfig& config, int priority, DoneCallback done) override;
  void TryNewAccount(const entity::AccountConfig& config, int priority, DoneCallback done) override;

  FlowOrRefusal<ListMailFlow> MakeListNewFlow(const entity::Mailbox& mailbox, int priority) override;
  FlowOrRefusal<ListMailFlow> MakeListOldFlow(const entity::Mailbox&, int) override { return {}; }  // all have come
  PushService* GetPushService() override;
  FlowOrRefusal<FetchMailFlowCommon> MakeFetchMailFlow(int64_t account, int priority) override;
  FlowOrRefusal<FetchPartFlow> MakeFetchPartFlow(const AttachmentKey& attachment, int priority) override;
  FlowOrRefusal<FetchMessageFlow> MakeFetchMessageFlow(const entity::MailKey& mail, int priority) override;

  FlowOrRefusal<SyncUplinkLoop> MakeUplinkLoop(const entity::AccountKey& account, int priority) override;
  FlowOrRefusal<SendMailFlow> MakeSendMailFlow(const entity::MailPtr& mail) override;
  FlowOrRefusal<SyncDownlinkStep> MakeSyncStatesFlow(const entity::Mailbox&, std::vector<int64_t>, int) override {
    return {};  // the listing has told
  }
  FlowOrRefusal<SyncDownlinkStep> MakeSyncFolderFlow(const entity::Mailbox&, int) override { return {}; }
  void FindChangedFolders(const entity::Mailboxes& mailboxes, bool all, int priority,
                          const ChangedFolders& callback) override;

  FlowOrRefusal<SyncFoldersFlow> MakeSyncFoldersFlow(int64_t account, int priority) override;
  FlowOrRefusal<SyncLocalFoldersFlow> MakeSyncLocalFoldersFlow(int64_t account, int priority) override;
  FlowOrRefusal<FolderOperationFlow> MakeFolderOperationFlow(const entity::AccountMeta& account, int priority) override;
  void EmptyFolder(const entity::Mailbox& mailbox, int priority, DoneCallback done) override;

  FlowOrRefusal<MailFreeFlow> MakeFreeFlow(const entity::AccountKey& account) override;
  FlowOrRefusal<MailFreeDelete> MakeFreeDelete(MailSpaceContext* context) override;
};

}  // namespace qx
