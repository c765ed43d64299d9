#include "quorvane/flow/special_folder_flow.h"

#include "platform/base/log.h"
#include "protocol/base/operation_manager.h"
#include "protocol/imap/imap_operations.h"
#include "quorvane/account/session_info.h"
#include "quorvane/cache/accounts.h"
#include "quorvane/flow/mail_changes.h"
#include "qx/cache/mailbox_cache_util.h"
#include "shared/thread_manager.h"
#include "storage/account/account_storage.h"
#include "storage/app/main_storage.h"
#include "storage/mail/account_kind.h"
#include "storage/mail/mailbox_provider.h"
#include "storage/mail/sent_mail.h"

namespace qx {
namespace {

constexpr int32_t kDrafts = 2;

// By these names every client finds the folder again.
std::string NameOf(int32_t type) {
  return type == kDrafts ? "Drafts" : "Sent";
}

}  // namespace

void SpecialFolderFlow::Make(const entity::AccountKey& account, int32_t type) {
  if (account.kind == storage::kImap) std::make_shared<SpecialFolderFlow>(account.id, type)->Run();
}

void SpecialFolderFlow::Run() {
  const cache::AccountConfigPtr config = cache::GetAccountConfig(account_id_);
  const mail::SessionInfoPtr session = config ? CreateReceivingSessionInfo(*config) : nullptr;
  if (!session) return;
  Start();
  const std::string name = NameOf(type_);
  auto operation = std::make_shared<mail::IMAPFolderOperation>(session, 2);
  operation->SetOperationKind(mail::FolderKind::Create);
  operation->SetFolders({name});
  operation->SetCallback(weak_.Bind([this, name](const shared::ErrorPtr& error, const mail::FoldersResult& result) {
    const auto created = result.created.find(name);
    DidCreate(error, created == result.created.end() ? name : created->second, result.delimiter);
  }));
  mail::GetIMAPOperationManager()->Add(std::move(operation));
}

void SpecialFolderFlow::DidCreate(const shared::ErrorPtr& error, const std::string& path, char delimiter) {
  if (error) {
    LOG(ERROR) << "Account " << account_id_ << " gets no folder " << path << ": " << error;
    return Finish();
  }
  shared::PostTaskForResult(
      shared::QX_DB, [=, id = account_id_, type = type_] { return Store(id, path, delimiter, type); },
      weak_.Bind([this](const Stored& stored) { DidStore(stored); }));
}

SpecialFolderFlow::Stored SpecialFolderFlow::Store(int64_t account, const std::string& path, char delimiter,
                                                   int32_t type) {
  Stored stored;
  storage::AccountStorage* const storage = storage::GetAccountStorage(account);
  if (!storage) return stored;
  storage::MailboxProvider* const provider = storage->mailbox_provider();
  entity::Mailbox folder;
  if (!storage::FindMailboxOfType(storage, type).Id.empty()) {
    // It came meanwhile.
  } else if (provider->GetMailbox(path, &folder)) {
    provider->UpdateImapState(path, type, true);
  } else {
    const size_t end = delimiter == 0 ? std::string::npos : path.rfind(delimiter);
    provider->InsertMailbox({.account_id = account,
                             .account_kind = storage->account().kind,
                             .Id = path,
                             .Parent = end == std::string::npos ? "" : path.substr(0, end),
                             .DisplayName = NameOf(type),
                             .Type = type,
                             .SyncState = 3,
                             .Remind = 3,
                             .UIFlags = 3});
  }
  if (type == kDrafts) {
    storage::FileKeptDrafts(storage, &stored.changes);
  } else {
    storage::FileSentMails(storage, &stored.changes);
  }
  provider->ReadMailboxes(&stored.mailboxes);
  return stored;
}

void SpecialFolderFlow::DidStore(const Stored& stored) {
  if (!stored.mailboxes.empty()) cache::UpdateMailboxes(account_id_, stored.mailboxes);
  PublishMailChanges(account_id_, stored.changes);
  Finish();
}

}  // namespace qx
