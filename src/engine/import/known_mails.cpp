#include "engine/import/known_mails.h"

#include <algorithm>
#include <unordered_map>

#include "engine/import/account_key.h"
#include "engine/import/folder_list.h"
#include "engine/server_ids/mail_changes.h"
#include "entity/account_traits.h"
#include "shared/thread_manager.h"
#include "storage/mail/account_storage.h"
#include "storage/mail/mail_meta_provider.h"
#include "storage/mail/outgoing_mail.h"
#include "storage/mail/server_ids.h"
#include "storage/mail/sync_provider.h"
#include "storage/mail/uid_providers.h"

namespace migration {

std::set<std::string> FindFoldersOfServer(const AccountRecord& account) {
  std::set<std::string> ids;
  if (account.originalType == kOldPop || !TraitsOf(account).keeps_folders) return ids;
  std::set<int32_t> numbers = {EarlierFolder::kInbox};
  for (const EarlierFolder& folder : ReadFolders(account.accountPath)) {
    if (folder.flags & EarlierFolder::kOnServer) numbers.insert(folder.number);
  }
  for (const auto& [id, number] : account.accountMbox) {
    if (numbers.contains(number)) ids.insert(id);
  }
  return ids;
}

KnownMails::KnownMails(const AccountRecord& account)
    : last_own_mail_(account.lastOwnMail),
      is_first_import_(account.earlierPaths.empty()),
      copies_have_own_ids_(TraitsOf(account).ids_count_per_folder),
      server_has_marks_(ServerHasMarks(account)),
      folders_of_server_(FindFoldersOfServer(account)) {}

bool KnownMails::Sift(storage::AccountStorage* storage, const entity::Mailbox& target, MailBatch* batch) {
  inbox_ = storage::FindMailboxOfType(storage, entity::kInbox).Id;
  sent_folder_ = storage::FindMailboxOfType(storage, entity::kSent).Id;
  trash_ = storage::FindMailboxOfType(storage, entity::kDeletedItems).Id;
  std::set<std::string> known_ids;
  std::vector<entity::SyncInfo> changes;
  if (!FindByIds(storage, *batch, &known_ids)) return false;
  for (auto& mail : batch->mails) {
    entity::MailMetaPtr known;
    if (!Find(storage, target, *mail->meta, &known)) return false;
    if (!known && !known_ids.contains(mail->meta->RemoteId)) continue;
    const bool takes_changes = known && !known->Deleted && is_first_import_;
    if (takes_changes) {
      AddChanges(storage->account(), *known, target, *mail->meta, &changes);
      if (!MarkForwarded(storage, *known, *mail->meta)) return false;
    }
    mail = nullptr;
  }
  std::erase(batch->mails, nullptr);
  storage::SyncProvider* const store = storage->sync_provider();
  const bool is_told = entity::TraitsOf(storage->account().kind).learns_changes;
  if (!(is_told ? store->ApplyAndQueueAll(&changes) : store->ApplyAll(changes))) return false;
  PublishChangesLater(storage->account().id, changes, std::exchange(marked_, {}));
  return true;
}

bool KnownMails::MarkForwarded(storage::AccountStorage* storage, const entity::MailMeta& known,
                               const entity::MailMeta& old) {
  if (!old.Forwarded || known.Forwarded || entity::TraitsOf(storage->account().kind).learns_changes) return true;
  marked_.insert(known.LocalId);
  return storage->mailmeta_provider()->SetForwarded(known.LocalId, true);
}

// What the server has sent here, also when the user has deleted it since.
bool KnownMails::FindByIds(storage::AccountStorage* storage, const MailBatch& batch, std::set<std::string>* ids) const {
  std::set<std::string> asked;
  for (const auto& mail : batch.mails) {
    if (storage::IsValidRemoteId(mail->meta->RemoteId)) asked.insert(mail->meta->RemoteId);
  }
  storage::PopUidProvider* const received = storage->pop_uid_provider();
  std::unordered_map<std::string, int64_t> stored;
  if ((received && !received->FindReceived(asked, ids)) ||
      !storage->mailmeta_provider()->FindRemoteIds(received ? inbox_ : "", {asked.begin(), asked.end()}, &stored)) {
    return false;
  }
  for (const auto& [id, mail] : stored) {
    // A POP3 server that was rebuilt may give an id once more: what lies in the inbox is compared by itself.
    if (received) {
      ids->erase(id);
    } else {
      ids->insert(id);
    }
  }
  return true;
}

// One that lies in the same folder comes first, and one that the user has deleted last.
bool KnownMails::Find(storage::AccountStorage* storage, const entity::Mailbox& target, const entity::MailMeta& old,
                      entity::MailMetaPtr* known) const {
  entity::MailMetas mails;
  if (!storage::FindSameMails(storage, old, storage::RowScope::kAll, &mails)) return false;
  std::erase_if(mails, [&](const entity::MailMetaPtr& mail) { return !IsSame(*mail, target, old); });
  const auto best = std::ranges::min_element(
      mails, {}, [&](const entity::MailMetaPtr& mail) { return std::pair(mail->Deleted, mail->Mailbox != target.Id); });
  if (best != mails.end()) *known = *best;
  return true;
}

// Whoever wrote to himself has what he sent, and what he got: that is longer by the lines of the servers on its way.
bool KnownMails::IsSame(const entity::MailMeta& mail, const entity::Mailbox& target,
                        const entity::MailMeta& old) const {
  const bool is_of_import = mail.LocalId > last_own_mail_ && mail.Imported != entity::kNotImported;
  if (is_of_import) return false;
  // What lay in such a folder is a copy of its own: an IMAP server keeps what it has. Where the old account was of
  // another kind, that holds for its inbox: a mail that the user has filed since is there already.
  const bool is_servers =
      server_has_marks_ ? mail.Mailbox != target.Id : copies_have_own_ids_ && mail.Mailbox == inbox_;
  if (is_servers && WasOnlyThere(target)) return false;
  // He may have cleared the server of what he keeps there: a copy that passes away does not stand for it.
  const bool passes_away = mail.Deleted || (mail.Mailbox == trash_ && is_first_import_);
  if (passes_away && copies_have_own_ids_ && WasOnlyThere(target)) return false;
  return mail.Size == old.Size || (mail.Mailbox == sent_folder_) == (target.Id == sent_folder_);
}

bool KnownMails::WasOnlyThere(const entity::Mailbox& target) const {
  return target.Type == entity::kUserFolder && !folders_of_server_.contains(target.Id);
}

void KnownMails::AddChanges(const entity::AccountKey& account, const entity::MailMeta& known,
                            const entity::Mailbox& target, const entity::MailMeta& old,
                            std::vector<entity::SyncInfo>* changes) const {
  // Other servers tell by themselves which mails are read and answered.
  if (!entity::TraitsOf(account.kind).learns_changes) {
    if (known.Unread && !old.Unread) {
      changes->push_back(storage::MakeReadSyncInfo(account, known.LocalId, known.RemoteId, known.Mailbox, true));
    }
    if (old.Replied && !known.Replied) {
      changes->push_back(storage::MakeReadSyncInfo(account, known.LocalId, known.RemoteId, known.Mailbox, true));
      changes->back().Type = entity::kMarkReplied;
    }
  }
  if (old.Starred && !known.Starred && !server_has_marks_) {
    changes->push_back(storage::MakeStarSyncInfo(account, known.LocalId, known.RemoteId, known.Mailbox, true));
  }
  if (known.Mailbox == inbox_ && WasOnlyThere(target) && target.SyncState != entity::kAwaitsServerId) {
    changes->push_back(storage::MakeMoveSyncInfo(account, known.LocalId, known.RemoteId, known.Mailbox, target.Id));
  }
}

void PublishChangesLater(int64_t account, const std::vector<entity::SyncInfo>& changes, std::set<int64_t> changed) {
  for (const entity::SyncInfo& change : changes) changed.insert(change.MailId);
  if (changed.empty()) return;
  // Behind the commit, and as it has left them.
  shared::PostTaskToDb([account, ids = std::vector(changed.begin(), changed.end())] {
    storage::MailMetaProvider* const provider = storage::GetMailMetaProvider(account);
    storage::MailChanges changes;
    if (!provider || !provider->GetMailMetasByIds(ids, &changes.saved)) return;
    shared::PostTaskToMain([account, changes] { qx::PublishMailChanges(account, changes); });
  });
}

}  // namespace migration
