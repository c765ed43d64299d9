#include "engine/import/account_prepare_states.h"

#include <algorithm>
#include <optional>

#include "engine/import/account_key.h"
#include "engine/import/account_mails_state.h"
#include "engine/import/folder_list.h"
#include "engine/import/index_file.h"
#include "engine/import/mail_loader.h"
#include "engine/import/old_paths.h"
#include "engine/import/uidl_file.h"
#include "platform/base/log.h"
#include "platform/files/files.h"
#include "shared/thread_manager.h"
#include "storage/mail/account_storage.h"
#include "storage/mail/mailbox_provider.h"
#include "storage/mail/uid_providers.h"

namespace migration {
namespace {

// `store` is more that belongs into the transaction, and may complete the record. reply: with what is stored; a failure
// ends the import.
void StoreStep(const ContextPtr& context, const AccountRecord& account,
               std::function<bool(storage::AccountStorage* storage, AccountRecord* record)> store,
               std::function<void()> reply) {
  const auto work = [account, store = std::move(store)] {
    AccountRecord record = account;
    storage::AccountStorage* const storage = storage::GetAccountStorage(account.qxId);
    const bool stored =
        storage && storage->ExecuteInTransaction([&] { return store(storage, &record) && StoreAccountRecord(record); });
    return stored ? std::optional(record) : std::nullopt;
  };
  const auto answer = [context, reply = std::move(reply)](const std::optional<AccountRecord>& stored) {
    if (!stored) return context->FailToStore("An account cannot be prepared.");
    *context->GetAccount() = *stored;
    reply();
  };
  if (!shared::PostTaskForResult(shared::QX_DB, work, answer)) answer(std::nullopt);
}

// What the index files say of the ids of mails.
struct IndexedUids {
  std::set<std::string> here, deleted, damaged;
  bool has_nameless = false;  // one more is damaged, and nothing tells its id
};

IndexedUids ReadIndexedUids(const AccountRecord& account, const std::function<bool()>& stop) {
  IndexedUids uids;
  for (const EarlierFolder& folder : ReadFolders(account.accountPath)) {
    const std::string name = MailboxTypeName(folder.number);
    const std::string path = platform::FindIgnoringCase(account.accountPath, name + ".indx");
    IndexFile index;
    bool is_damaged = path.empty() || !index.Init(path);
    if (!is_damaged) {
      IndexEntry entry;
      index.ScanBegin();
      while (index.Next(&entry)) {
        is_damaged = is_damaged || entry.damaged;
        if (!entry.uid.empty())
          (entry.damaged ? uids.damaged : entry.deleted ? uids.deleted : uids.here).insert(entry.uid);
      }
      index.ScanEnd();
    }
    if (!is_damaged) continue;
    // Most of what such an index no longer names is there all the same.
    MailLoader loader(account, {}, folder.number, MailLoader::kLocal);
    if (!loader.Open({}, stop)) continue;
    uids.here.merge(loader.GetUids());
    uids.has_nameless = uids.has_nameless || loader.has_nameless_loss();
  }
  return uids;
}

// UIDLs with their second ids. The list may be missing or old: the mails themselves know theirs, too. And it has mails
// that are damaged here: their server is to send them again. Where one of these does not tell its id, it is among those
// that no other mail has; then what the user had deleted for good may come back, too.
std::map<std::string, std::string> ReadKnownUids(const AccountRecord& account, const std::function<bool()>& stop) {
  std::map<std::string, std::string> uids;
  UidlFile file(KeyOf(account).kind, account.accountPath);
  if (file.Open()) file.ReadMap(&uids);
  const IndexedUids indexed = ReadIndexedUids(account, stop);
  const bool tells_uids = !indexed.here.empty();
  std::erase_if(uids, [&](const auto& ids) {
    const auto is_in = [&](const std::set<std::string>& set) {
      return set.contains(ids.first) || set.contains(ids.second);
    };
    if (is_in(indexed.here) || is_in(indexed.deleted)) return false;
    return is_in(indexed.damaged) || (indexed.has_nameless && tells_uids);
  });
  for (const std::string& uid : indexed.here) uids.emplace(uid, "");
  uids.erase("");
  return uids;
}

bool StoreKnownUids(storage::AccountStorage* storage, const std::map<std::string, std::string>& uids) {
  if (storage->rorav_uid_provider()) return storage->rorav_uid_provider()->Insert(uids);
  if (!storage->pop_uid_provider()) return true;
  std::set<std::string> all;
  for (const auto& [uid, other] : uids) {
    all.insert(uid);
    if (!other.empty()) all.insert(other);
  }
  return storage->pop_uid_provider()->InsertImported(all, false);
}

// By them the mails of webmail meet their server, where folders have other ids.
void NoteServerFolders(const std::vector<EarlierFolder>& folders, const entity::Mailboxes& mailboxes,
                       AccountRecord* account) {
  for (const entity::Mailbox& mailbox : mailboxes) {
    const auto number = account->accountMbox.find(mailbox.Id);
    if (mailbox.Type != entity::kUserFolder || number == account->accountMbox.end()) continue;
    const auto folder = std::ranges::find(folders, number->second, &EarlierFolder::number);
    const bool was_there = folder != folders.end() && folder->flags & EarlierFolder::kOnServer;
    std::erase(account->serverFolders, mailbox.DisplayName);
    if (was_there) account->serverFolders.push_back(mailbox.DisplayName);
  }
}

}  // namespace

void AccountStartState::Run() {
  LOG(INFO) << "Migration account start. " << LogAccountKey(KeyOf(*context_->GetAccount()));
  context_->GetAccount()->currentMigrationType = kStarted;
  context_->ContinueWith(MakePrepareAccountState());
}

void AccountMailboxesState::Run() {
  AccountRecord record = *context_->GetAccount();
  LOG(INFO) << "Migration account mailboxes. " << LogAccountKey(KeyOf(record));
  record.currentMigrationType = kMailboxesMade;
  const bool takes_folders = TakesMails(record) && !record.AsksServerFirst();
  if (TakesMails(record) && !CheckOldFolder(context_)) return;
  std::vector<EarlierFolder> folders;
  if (takes_folders) folders = ReadFolders(record.accountPath);
  const auto mailboxes = std::make_shared<entity::Mailboxes>();  // all that it has then
  const auto store = [folders, mailboxes](storage::AccountStorage* storage, AccountRecord* account) {
    if (account->wasHere && !storage->mailbox_provider()->ReadMailboxes(mailboxes.get())) return false;
    const MappedFolders mapped = account->wasHere ? MapFoldersInto(KeyOf(*account), folders, *mailboxes)
                                                  : MakeMailboxes(KeyOf(*account), folders);
    account->accountMbox = mapped.numbers;
    mailboxes->insert(mailboxes->end(), mapped.mailboxes.begin(), mapped.mailboxes.end());
    if (TraitsOf(*account).has_second_ids) NoteServerFolders(folders, *mailboxes, account);
    return std::ranges::all_of(mapped.mailboxes, [&](const entity::Mailbox& mailbox) {
      return storage->mailbox_provider()->InsertMailbox(mailbox);
    });
  };
  StoreStep(context_, record, store, binder_.Bind([this, mailboxes] { DidSaveMailboxes(*mailboxes); }));
}

void AccountMailboxesState::DidSaveMailboxes(const entity::Mailboxes& mailboxes) {
  context_->MailboxMigrateFinished(context_->GetAccount()->qxId, mailboxes);
  context_->ReportProgress(MigrationContext::kMailboxesStage, context_->GetShareOfAccount());
  context_->ContinueWith(MakePrepareAccountState());
}

void AccountUIDLState::Run() {
  AccountRecord record = *context_->GetAccount();
  LOG(INFO) << "Migration account uidl. " << LogAccountKey(KeyOf(record));
  record.currentMigrationType = kUidsTaken;
  std::map<std::string, std::string> uids;
  if (KeepsServerIds(record) && TakesMails(record)) {
    uids = ReadKnownUids(record, [this] { return context_->IsStopping(); });
  }
  if (context_->IsStopping()) return;
  StoreStep(
      context_, record,
      [uids](storage::AccountStorage* storage, AccountRecord*) { return StoreKnownUids(storage, uids); },
      binder_.Bind([this] { context_->ContinueWith(MakePrepareAccountState()); }));
}

void AccountReadyState::Run() {
  AccountRecord record = *context_->GetAccount();
  LOG(INFO) << "Migration account ready. " << LogAccountKey(KeyOf(record));
  record.currentMigrationType = kPrepared;
  StoreStep(
      context_, record, [](storage::AccountStorage*, AccountRecord*) { return true; },
      binder_.Bind([this] { context_->ContinueWith(MakePrepareAccountState()); }));
}

}  // namespace migration
