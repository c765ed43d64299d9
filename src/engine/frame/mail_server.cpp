/*
 * Keeps the table from account kind to the object that serves it, and holds the answers that stand
 * wherever a protocol overrides nothing. Serve puts servers into the table and takes them out; Of
 * reads it and falls back to one shared plain MailServer, so callers use the result without a null
 * check. A default that takes a callback answers through it before it returns, while most makers
 * return a FlowOrRefusal in which only the refusal is set. A few defaults do not refuse: they
 * return null or an empty answer, or report everything as changed.
 */
#include "engine/frame/mail_server.h"

#include <map>

#include "platform/base/exit_manager.h"

namespace qx {
namespace {

// Owns every registered server. Serve stores no null pointer in by_kind, and Of relies on that
// when it returns the entry it has found without a look at it.
struct MailServers {
  static MailServers* GetInstance() { return platform::Lazy<MailServers>::Get(); }
  std::map<entity::AccountKind, std::unique_ptr<MailServer>> by_kind;
  // A plain base object, so a call on it ends in the defaults of this class. It is not in by_kind,
  // and Serve cannot replace it.
  MailServer nobody;
};

// Code and origin are the same for all refusals here, so only the sentence tells one from another.
shared::ErrorPtr Refuse(std::string sentence) {
  return shared::MakeLogicError(0, "qx::MailServer", std::move(sentence));
}

}  // namespace

// The pointer is borrowed. It holds until Serve is called for the same kind and whoever received
// the old server lets it go, so ask again rather than keep it across asynchronous steps.
MailServer* MailServer::Of(entity::AccountKind kind) {
  MailServers* const servers = MailServers::GetInstance();
  const auto found = servers->by_kind.find(kind);
  return found == servers->by_kind.end() ? &servers->nobody : found->second.get();
}

// Ownership goes both ways. For a kind not served yet, Serve(kind, a) returns null, then
// Serve(kind, b) returns a, and Serve(kind, nullptr) returns b and leaves the kind to nobody. A
// caller that drops the result destroys the earlier server at once.
std::unique_ptr<MailServer> MailServer::Serve(entity::AccountKind kind, std::unique_ptr<MailServer> server) {
  auto& by_kind = MailServers::GetInstance()->by_kind;
  // Takes the whole entry out first, so that a null server leaves no entry behind and Of finds
  // none.
  auto before = by_kind.extract(kind);
  if (server) by_kind[kind] = std::move(server);
  // The node is empty when nobody served the kind, and mapped() may not be called on an empty
  // node.
  return before ? std::move(before.mapped()) : nullptr;
}

// The answer comes while the caller is still inside this call, so whatever done touches must be
// ready before it.
void MailServer::CheckLogin(const entity::AccountConfig&, int, DoneCallback done) {
  done(Refuse("The login of this kind of account cannot be checked."));
}

void MailServer::TryNewAccount(const entity::AccountConfig&, int, DoneCallback done) {
  done(Refuse("Accounts of this kind cannot be added."));
}

// Only the refusal is named here; flow keeps its null from the struct's initializer. The other
// refusing makers do the same.
FlowOrRefusal<ListMailFlow> MailServer::MakeListNewFlow(const entity::Mailbox&, int) {
  return {.refusal = Refuse("Mails of this kind of account cannot be listed.")};
}

FlowOrRefusal<ListMailFlow> MailServer::MakeListOldFlow(const entity::Mailbox&, int) {
  return {.refusal = Refuse("Older mails of this kind of account cannot be listed.")};
}

FlowOrRefusal<BringHomeQueue> MailServer::MakeBringHomeQueue(entity::Mailboxes, DoneCallback) {
  return {.refusal = Refuse("Mails of this kind of account are not fetched in the background.")};
}

PushService* MailServer::GetPushService() {
  return nullptr;
}

FlowOrRefusal<FetchMailFlowCommon> MailServer::MakeFetchMailFlow(int64_t, int) {
  return {.refusal = Refuse("Mails of this kind of account cannot be fetched.")};
}

FlowOrRefusal<FetchPartFlow> MailServer::MakeFetchPartFlow(const AttachmentKey&, int) {
  return {.refusal = Refuse("Attachments of this kind of account cannot be fetched.")};
}

FlowOrRefusal<FetchMessageFlow> MailServer::MakeFetchMessageFlow(const entity::MailKey&, int) {
  return {.refusal = Refuse("Messages of this kind of account cannot be fetched as they are.")};
}

FlowOrRefusal<SyncUplinkLoop> MailServer::MakeUplinkLoop(const entity::AccountKey&, int) {
  return {.refusal = Refuse("Servers of this kind of account cannot be told of changes.")};
}

void MailServer::ReportSpam(const entity::MailMetas&, bool, DoneCallback done) {
  done(Refuse("The server of this kind of account does not learn what spam is."));
}

std::shared_ptr<SyncUplinkImportMailFlow> MailServer::MakeImportedMailsFlow(const entity::AccountKey&,
                                                                            const entity::AccountMigrationContext&) {
  return nullptr;
}

FlowOrRefusal<SendMailFlow> MailServer::MakeSendMailFlow(const entity::MailPtr&) {
  return {.refusal = Refuse("Mails of this kind of account cannot be sent.")};
}

FlowOrRefusal<AutomatorRunner> MailServer::MakeForwardRunner(const entity::AccountKey&, const entity::Automator&) {
  return {.refusal = Refuse("Mails of this kind of account cannot be forwarded by a rule.")};
}

void MailServer::UploadMessage(const entity::Mailbox&, const std::string&, int64_t, int, DoneCallback done) {
  done(Refuse("Messages cannot be brought to the server of this kind of account."));
}

// The error comes with an empty list, so the callback has to look at the error before it takes the
// list for an empty folder.
void MailServer::ReadNewestMails(const entity::Mailbox&, int, NewestMails callback) {
  callback(Refuse("Messages of this kind of account have no ids on the server."), {});
}

FlowOrRefusal<SyncDownlinkStep> MailServer::MakeSyncStatesFlow(const entity::Mailbox&, std::vector<int64_t>, int) {
  return {.refusal = Refuse("Mails of this kind of account cannot be compared with the server's.")};
}

// Refuses in the same words as MakeSyncStatesFlow, so the text does not tell which of the two was
// asked for.
FlowOrRefusal<SyncDownlinkStep> MailServer::MakeSyncFolderFlow(const entity::Mailbox&, int) {
  return {.refusal = Refuse("Mails of this kind of account cannot be compared with the server's.")};
}

// No refusal: a protocol that cannot tell what has changed reports each mailbox as changed, which
// costs needless comparisons but misses nothing. Three mailboxes asked for come back as the same
// three, whatever the flag says.
void MailServer::FindChangedFolders(const entity::Mailboxes& mailboxes, bool, int, const ChangedFolders& callback) {
  callback(nullptr, mailboxes);
}

FlowOrRefusal<SyncFoldersFlow> MailServer::MakeSyncFoldersFlow(int64_t, int) {
  return {.refusal = Refuse("Folders of this kind of account cannot be synchronised.")};
}

FlowOrRefusal<SyncLocalFoldersFlow> MailServer::MakeSyncLocalFoldersFlow(int64_t, int) {
  return {.refusal = Refuse("Folders cannot be brought to the server of this kind of account.")};
}

FlowOrRefusal<FolderOperationFlow> MailServer::MakeFolderOperationFlow(const entity::AccountMeta&, int) {
  return {.refusal = Refuse("Folders of this kind of account cannot be changed.")};
}

// The error undoes nothing in the store, which was emptied before this call.
void MailServer::EmptyFolder(const entity::Mailbox&, int, DoneCallback done) {
  done(Refuse("Folders of this kind of account cannot be emptied on the server."));
}

FlowOrRefusal<SearchServerFlow> MailServer::MakeSearchFlow(int64_t, const cache::SearchMailCondition&, int) {
  return {.refusal = Refuse("The server of this kind of account cannot be searched.")};
}

FlowOrRefusal<ListServerMails> MailServer::MakeListFoundFlow(int64_t, int) {
  return {.refusal = Refuse("Found mails of this kind of account cannot be listed.")};
}

// Both pointers are null, which means nothing to do and not a failure. A caller that tests only
// the refusal would go on with a null flow.
FlowOrRefusal<MailboxSpaceGetter> MailServer::MakeSpaceGetter(MailSpaceContext*, MailboxSpaceEntry*) {
  return {};
}

// Empty like MakeSpaceGetter, whereas the two makers below refuse: having nothing to prepare is no
// error, but being asked to free room is one.
FlowOrRefusal<MailFreePrepare> MailServer::MakeFreePrepare(MailSpaceContext*, MailboxSpaceEntry*) {
  return {};
}

FlowOrRefusal<MailFreeFlow> MailServer::MakeFreeFlow(const entity::AccountKey&) {
  return {.refusal = Refuse("The server of this kind of account cannot be cleared while its mails are kept here.")};
}

FlowOrRefusal<MailFreeDelete> MailServer::MakeFreeDelete(MailSpaceContext*) {
  return {.refusal = Refuse("Mails of this kind of account cannot be deleted to free room.")};
}

}  // namespace qx
