#include "engine/import/account_prepare_states.h"

#include <algorithm>

#include "engine/import/account_key.h"
#include "engine/import/account_mails_state.h"
#include "engine/import/folder_list.h"
#include "engine/import/index_file.h"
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

// `store` is more that belongs into the transaction. reply: with what is stored; a failure ends the import.
void StoreStep(const ContextPtr& context, const AccountRecord& record,
               std::function<bool(storage::AccountStorage* storage)> store, std::function<void()> reply) {
  const auto work = [record, store = std::move(store)] {
    storage::AccountStorage* const storage = storage::GetAccountStorage(record.qxId);
    return storage && storage->ExecuteInTransaction([&] { return store(storage) && StoreAccountRecord(record); });
  };
  const auto answer = [context, record, reply = std::move(reply)](bool stored) {
    if (!stored) return context->FailToStore("An account cannot be prepared.");
    *context->GetAccount() = record;
    reply();
  };
  if (!shared::PostTaskForResult(shared::QX_DB, work, answer)) answer(false);
}

// UIDLs with their second ids. The list may be missing or old: the mails themselves know theirs, too.
std::map<std::string, std::string> ReadKnownUids(const AccountRecord& account) {
  std::map<std::string, std::string> uids;
  UidlFile file(KeyOf(account).kind, account.accountPath);
  if (file.Open()) file.ReadMap(&uids);
  for (const EarlierFolder& folder : ReadFolders(account.accountPath)) {
    const std::string path = platform::FindIgnoringCase(account.accountPath, MailboxTypeName(folder.number) + ".indx");
    IndexFile index;
    if (path.empty() || !index.Init(path)) continue;
    IndexEntry entry;
    index.ScanBegin();
    while (index.Next(&entry)) {
      if (!entry.deleted && !entry.uid.empty()) uids.emplace(entry.uid, "");
    }
    index.ScanEnd();
  }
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
  return storage->pop_uid_provider()->Insert(all, 0);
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
  const bool takes_folders = TakesMails(record) && !record.IsImapFromOriginType1();
  if (TakesMails(record) && !CheckOldFolder(context_)) return;
  std::vector<EarlierFolder> folders;
  if (takes_folders) folders = ReadFolders(record.accountPath);
  MappedFolders mapped = MakeMailboxes(KeyOf(record), std::move(folders));
  record.accountMbox = std::move(mapped.numbers);
  const auto store = [mailboxes = mapped.mailboxes](storage::AccountStorage* storage) {
    return std::ranges::all_of(
        mailboxes, [&](const entity::Mailbox& mailbox) { return storage->mailbox_provider()->InsertMailbox(mailbox); });
  };
  StoreStep(context_, record, store,
            binder_.Bind([this, record, mapped] { DidSaveMailboxes(record, mapped.mailboxes); }));
}

void AccountMailboxesState::DidSaveMailboxes(const AccountRecord& record, const entity::Mailboxes& mailboxes) {
  context_->MailboxMigrateFinished(record.qxId, mailboxes);
  context_->ReportProgress(MigrationContext::kMailboxesStage, context_->GetShareOfAccount());
  context_->ContinueWith(MakePrepareAccountState());
}

void AccountUIDLState::Run() {
  AccountRecord record = *context_->GetAccount();
  LOG(INFO) << "Migration account uidl. " << LogAccountKey(KeyOf(record));
  record.currentMigrationType = kUidsTaken;
  std::map<std::string, std::string> uids;
  if (TraitsOf(record).keeps_ids && TakesMails(record)) uids = ReadKnownUids(record);
  StoreStep(
      context_, record, [uids](storage::AccountStorage* storage) { return StoreKnownUids(storage, uids); },
      binder_.Bind([this] { context_->ContinueWith(MakePrepareAccountState()); }));
}

void AccountReadyState::Run() {
  AccountRecord record = *context_->GetAccount();
  LOG(INFO) << "Migration account ready. " << LogAccountKey(KeyOf(record));
  record.currentMigrationType = kPrepared;
  StoreStep(
      context_, record, [](storage::AccountStorage*) { return true; },
      binder_.Bind([this] { context_->ContinueWith(MakePrepareAccountState()); }));
}

}  // namespace migration
