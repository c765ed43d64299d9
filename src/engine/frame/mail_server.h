#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <set>
#include <string>
#include <vector>

#include "entity/account.h"
#include "entity/mail.h"
#include "entity/mailbox.h"
#include "model/lookup/flow_types.h"

namespace cache {
struct SearchMailCondition;
}
namespace entity {
struct AccountMigrationContext;
}

namespace qx {

class AutomatorRunner;
class BringHomeQueue;
class FetchMailFlowCommon;
class FetchMessageFlow;
class FetchPartFlow;
class FolderOperationFlow;
class ListMailFlow;
class ListServerMails;
class MailboxSpaceGetter;
class MailFreeDelete;
class MailFreeFlow;
class MailFreePrepare;
class PushService;
class SearchServerFlow;
class SendMailFlow;
class SyncDownlinkStep;
class SyncFoldersFlow;
class SyncLocalFoldersFlow;
class SyncUplinkImportMailFlow;
class SyncUplinkLoop;
struct AttachmentKey;
struct MailboxSpaceEntry;
struct MailSpaceContext;

// A flow, or why there is none. Neither: there is nothing to do, and who asked has what he wanted.
template <class Flow>
struct FlowOrRefusal {
  std::shared_ptr<Flow> flow = nullptr;
  shared::ErrorPtr refusal = nullptr;
};

// How the servers of one kind of account do what the client wants of them: one object for each protocol, in the room of
// that protocol, makes the flows. Schedulers ask it and know no protocol. What a protocol has not is refused here, in
// words. engine/application/connect_rooms.cpp names them. UI thread.
class MailServer {
 public:
  MailServer() = default;
  virtual ~MailServer() = default;
  MailServer(const MailServer&) = delete;

  static MailServer* Of(entity::AccountKind kind);  // never null: a kind that nobody serves is refused everything
  // Null: it is served no more. Gives who has served it so far.
  static std::unique_ptr<MailServer> Serve(entity::AccountKind kind, std::unique_ptr<MailServer> server);

  // The login, with these settings and nothing else.
  virtual void CheckLogin(const entity::AccountConfig& config, int priority, DoneCallback done);
  // Before an account is stored: whether the client can work with its server.
  virtual void TryNewAccount(const entity::AccountConfig& config, int priority, DoneCallback done);

  // Mails come into the store.
  virtual FlowOrRefusal<ListMailFlow> MakeListNewFlow(const entity::Mailbox& mailbox, int priority);
  virtual FlowOrRefusal<ListMailFlow> MakeListOldFlow(const entity::Mailbox& mailbox, int priority);
  virtual FlowOrRefusal<BringHomeQueue> MakeBringHomeQueue(entity::Mailboxes mailboxes, DoneCallback done);
  virtual PushService* GetPushService();  // null: its new mails come when somebody lists them

  // What is missing of a mail.
  virtual FlowOrRefusal<FetchMailFlowCommon> MakeFetchMailFlow(int64_t account, int priority);
  virtual FlowOrRefusal<FetchPartFlow> MakeFetchPartFlow(const AttachmentKey& attachment, int priority);
  virtual FlowOrRefusal<FetchMessageFlow> MakeFetchMessageFlow(const entity::MailKey& mail, int priority);

  // What the user does to mails.
  virtual FlowOrRefusal<SyncUplinkLoop> MakeUplinkLoop(const entity::AccountKey& account, int priority);
  // Also what is not stored here. What has come since somebody looked stays: nobody has seen it.
  virtual void MarkAllRead(const entity::Mailbox& mailbox, int priority) {}
  // It learns from them. The mails stay where they are: the caller moves them.
  virtual void ReportSpam(const entity::MailMetas& mails, bool spam, DoneCallback done);  // of one account
  // Finds out which of the mails that were brought over from the earlier product this server has, by ids of its own.
  // Null: it has none, and they are known by their Message-IDs.
  virtual std::shared_ptr<SyncUplinkImportMailFlow> MakeImportedMailsFlow(
      const entity::AccountKey& account, const entity::AccountMigrationContext& context);
  virtual FlowOrRefusal<SendMailFlow> MakeSendMailFlow(const entity::MailPtr& mail);
  virtual FlowOrRefusal<AutomatorRunner> MakeForwardRunner(const entity::AccountKey& account,
                                                           const entity::Automator& job);
  // A message file comes into a folder. received: the date that the server is to tell of it (ms).
  virtual void UploadMessage(const entity::Mailbox& mailbox, const std::string& path, int64_t received, int priority,
                             DoneCallback done);
  // What tells those from others that came last into a folder.
  using NewestMails = std::function<void(const shared::ErrorPtr& error, const entity::MailMetas& mails)>;
  virtual void ReadNewestMails(const entity::Mailbox& mailbox, int priority, NewestMails callback);

  // What other clients did to mails: to these, or to all of a mailbox, and which ones are gone.
  virtual FlowOrRefusal<SyncDownlinkStep> MakeSyncStatesFlow(const entity::Mailbox& mailbox, std::vector<int64_t> mails,
                                                             int priority);
  virtual FlowOrRefusal<SyncDownlinkStep> MakeSyncFolderFlow(const entity::Mailbox& mailbox, int priority);
  // Of these mailboxes of one account those in which something may have happened since they were in step. Unless `all`,
  // only as far as the server tells it without being asked for each.
  using ChangedFolders = std::function<void(const shared::ErrorPtr& error, const entity::Mailboxes& changed)>;
  virtual void FindChangedFolders(const entity::Mailboxes& mailboxes, bool all, int priority,
                                  const ChangedFolders& callback);
  // How many mailboxes of an account are brought into step at once. Where one knows nothing of the others, as many as
  // have a connection of their own.
  virtual size_t CountMailboxesAtOnce(int64_t account) { return 1; }

  // Folders.
  virtual FlowOrRefusal<SyncFoldersFlow> MakeSyncFoldersFlow(int64_t account, int priority);
  virtual FlowOrRefusal<SyncLocalFoldersFlow> MakeSyncLocalFoldersFlow(int64_t account, int priority);
  virtual FlowOrRefusal<FolderOperationFlow> MakeFolderOperationFlow(const entity::AccountMeta& account, int priority);
  // The store has emptied it already.
  virtual void EmptyFolder(const entity::Mailbox& mailbox, int priority, DoneCallback done);

  // Search.
  virtual FlowOrRefusal<SearchServerFlow> MakeSearchFlow(int64_t account, const cache::SearchMailCondition& condition,
                                                         int priority);
  virtual FlowOrRefusal<ListServerMails> MakeListFoundFlow(int64_t account, int priority);

  // Room on the server. Without a getter every mail of the server is here, too.
  virtual FlowOrRefusal<MailboxSpaceGetter> MakeSpaceGetter(MailSpaceContext* context, MailboxSpaceEntry* entry);
  virtual FlowOrRefusal<MailFreePrepare> MakeFreePrepare(MailSpaceContext* context, MailboxSpaceEntry* entry);
  virtual FlowOrRefusal<MailFreeFlow> MakeFreeFlow(const entity::AccountKey& account);
  virtual FlowOrRefusal<MailFreeDelete> MakeFreeDelete(MailSpaceContext* context);
};

}  // namespace qx
