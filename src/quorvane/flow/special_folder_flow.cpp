/*
 * Finds or creates the drafts or sent folder of an IMAP account, then files the mails that waited
 * for it. Make starts a flow that lists the server's folders, takes a fitting one or asks for a
 * new one, and passes it to StoreFolder. The database work runs in the static Store on QX_DB, and
 * its result comes back to DidStoreFolder, which updates the folder cache and publishes the mail
 * changes. A failed listing or creation ends the flow before anything is stored.
 */
#include "quorvane/flow/special_folder_flow.h"

#include <algorithm>

#include "platform/base/log.h"
#include "protocol/base/operation_manager.h"
#include "protocol/imap/imap_operations.h"
#include "quorvane/account/session_info.h"
#include "quorvane/flow/mail_changes.h"
#include "qx/cache/mailbox_cache_util.h"
#include "shared/thread_manager.h"
#include "storage/account/account_storage.h"
#include "storage/app/main_storage.h"
#include "storage/mail/account_kind.h"
#include "storage/mail/mailbox_names.h"
#include "storage/mail/mailbox_provider.h"
#include "storage/mail/sent_mail.h"

namespace qx {
namespace {

constexpr int32_t kDrafts = 2;

// By these names every client finds the folder again.
const char* NameOf(int32_t type) {
  return type == kDrafts ? "Drafts" : "Sent";
}

// By its role, else by its name.
std::vector<mail::IMAPFolder>::const_iterator FindFolder(const std::vector<mail::IMAPFolder>& folders, int32_t type) {
  const uint32_t role = type == kDrafts ? mail::kFolderDrafts : mail::kFolderSent;
  entity::Mailboxes mailboxes;
  for (const mail::IMAPFolder& folder : folders) {
    // The role flag counts just for a folder that can be selected. The others start with type 0,
    // which leaves them to the assignment below.
    mailboxes.push_back({.Id = folder.path,
                         .DisplayName = folder.GetDisplayName(),
                         .Type = folder.IsSelectable() && (folder.flags & role) ? type : 0});
  }
  storage::AssignSpecialMailboxTypes(&mailboxes);
  // The mailboxes were added in the order of the folders, so a position in one list serves for the
  // other. Without a match among three folders the distance is 3, which gives folders.end().
  return folders.begin() + (std::ranges::find(mailboxes, type, &entity::Mailbox::Type) - mailboxes.begin());
}

}  // namespace

void SpecialFolderFlow::Make(const entity::AccountKey& account, int32_t type) {
  if (account.kind != storage::kImap || !cache::GetMailboxByType(account.id, type).Id.empty()) return;
  std::make_shared<SpecialFolderFlow>(account.id, type)->Run();
}

void SpecialFolderFlow::Run() {
  const mail::SessionInfoPtr session = CreateReceivingSessionInfo(account_id_);
  // Start has not run yet, so there is nothing to finish.
  if (!session) return;
  Start();
  auto operation = std::make_shared<mail::IMAPFetchFoldersOperation>(session, 2);
  operation->SetCallback(
      weak_.Bind([this](const shared::ErrorPtr& error, const std::vector<mail::IMAPFolder>& folders) {
        DidListFolders(error, folders);
      }));
  mail::GetIMAPOperationManager()->Add(std::move(operation));
}

void SpecialFolderFlow::DidListFolders(const shared::ErrorPtr& error, const std::vector<mail::IMAPFolder>& folders) {
  const auto found = FindFolder(folders, type_);
  if (!error && found != folders.end()) return StoreFolder(*found);
  // The session is made anew because the account may have gone while the listing was under way.
  const mail::SessionInfoPtr session = CreateReceivingSessionInfo(account_id_);
  if (error || !session) return Finish();
  auto operation = std::make_shared<mail::IMAPFolderOperation>(session, 2);
  operation->SetOperationKind(mail::FolderKind::Create);
  operation->SetFolders({NameOf(type_)});
  operation->SetCallback(weak_.Bind(
      [this](const shared::ErrorPtr& error, const mail::FoldersResult& result) { DidCreateFolder(error, result); }));
  mail::GetIMAPOperationManager()->Add(std::move(operation));
}

void SpecialFolderFlow::DidCreateFolder(const shared::ErrorPtr& error, const mail::FoldersResult& result) {
  if (error) {
    LOG(ERROR) << "Account " << account_id_ << " gets no folder " << NameOf(type_) << ": " << error;
    return Finish();
  }
  // The server may have put the folder elsewhere: asked for Drafts, it can answer with
  // INBOX.Drafts, and that path must be stored. If the result does not mention the name, the
  // requested one serves as the path.
  const auto created = result.created.find(NameOf(type_));
  StoreFolder(
      {.path = created == result.created.end() ? NameOf(type_) : created->second, .delimiter = result.delimiter});
}

void SpecialFolderFlow::StoreFolder(const mail::IMAPFolder& folder) {
  // The task gets copies of the id, the folder and the type, so it does not touch the flow from
  // the database thread.
  shared::PostTaskForResult(
      shared::QX_DB, [=, id = account_id_, type = type_] { return Store(id, folder, type); },
      weak_.Bind([this](const Stored& stored) { DidStoreFolder(stored); }));
}

SpecialFolderFlow::Stored SpecialFolderFlow::Store(int64_t account, const mail::IMAPFolder& folder, int32_t type) {
  Stored stored;
  storage::AccountStorage* const storage = storage::GetAccountStorage(account);
  if (!storage) return stored;
  storage::MailboxProvider* const provider = storage->mailbox_provider();
  if (storage::FindMailboxOfType(storage, type).Id.empty()) {  // else it came meanwhile
    // A path that already has a row just gets its type; a second row for the same folder must not
    // arise.
    if (provider->HasMailbox(folder.path)) {
      provider->UpdateImapState(folder.path, type, true);
    } else {
      provider->InsertMailbox({.account_id = account,
                               .account_kind = storage->account().kind,
                               .Id = folder.path,
                               .Parent = folder.GetParentPath(),
                               .DisplayName = folder.GetDisplayName(),
                               .Type = type,
                               .SyncState = 3,
                               .Remind = 3,
                               .UIFlags = 3});
    }
  }
  // This also runs when the folder turned up in the meantime, since mails may still be waiting for
  // it.
  if (type == kDrafts) {
    storage::FileKeptDrafts(storage, &stored.changes);
  } else {
    storage::FileSentMails(storage, &stored.changes);
  }
  // Read last, so that the list includes the folder stored above.
  provider->ReadMailboxes(&stored.mailboxes);
  return stored;
}

void SpecialFolderFlow::DidStoreFolder(const Stored& stored) {
  // The list is empty when the storage was gone; the cached folders then stay. Otherwise they are
  // updated before the mails are published, so that observers can find the new folder.
  if (!stored.mailboxes.empty()) cache::UpdateMailboxes(account_id_, stored.mailboxes);
  PublishMailChanges(account_id_, stored.changes);
  Finish();
}

}  // namespace qx
