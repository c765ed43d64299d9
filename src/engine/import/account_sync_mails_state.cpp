#include "engine/import/account_sync_mails_state.h"

#include <algorithm>
#include <map>
#include <set>
#include <tuple>

#include "engine/import/account_key.h"
#include "engine/import/account_mails_state.h"
#include "engine/import/folder_list.h"
#include "engine/import/known_mails.h"
#include "model/lookup/listable_mailbox.h"
#include "platform/base/exit_manager.h"
#include "platform/base/log.h"
#include "shared/thread_manager.h"
#include "storage/account/account_path_provider.h"
#include "storage/mail/account_storage.h"
#include "storage/mail/mail_meta_provider.h"
#include "storage/mail/mailbox_provider.h"
#include "storage/mail/save_mail.h"
#include "storage/mail/search_provider.h"
#include "storage/mail/server_ids.h"
#include "storage/mail/sync_provider.h"

namespace migration {
namespace {

constexpr double kHalf = 0.5;  // of the account's share of the bar: the server's mails, and those of the old folder
constexpr std::string_view kNextUid = "\tnext uid";  // behind the id of a folder, in the account's record

ServerListing::NextUids GetNextUids(const AccountRecord& account) {
  ServerListing::NextUids uids;
  for (const auto& [name, value] : account.mboxIndex) {
    if (name.ends_with(kNextUid)) uids[name.substr(0, name.size() - kNextUid.size())] = static_cast<uint32_t>(value);
  }
  return uids;
}

// On QX_DB, from here on.
class ServerCopies {
 public:
  ServerCopies(const AccountRecord& account, std::string sent_folder)
      : sent_folder_(std::move(sent_folder)),
        folders_of_server_(FindFoldersOfServer(account)),
        next_uids_(GetNextUids(account)),
        server_has_marks_(ServerHasMarks(account)) {}

  // Takes what the server has out of the batch.
  bool Sift(storage::AccountStorage* storage, const entity::Mailbox& target, MailBatch* batch) {
    std::vector<entity::SyncInfo> changes;
    entity::MailMetas adopted;
    for (auto& mail : batch->mails) {
      entity::MailMetaPtr copy;
      if (!FindCopy(storage, target, *mail->meta, &copy)) return false;
      if (!copy) continue;
      const entity::MailMeta& known = *copy;
      if (mail->meta->Starred && !known.Starred && !known.Deleted && !server_has_marks_) {
        changes.push_back(
            storage::MakeStarSyncInfo(storage->account(), known.LocalId, known.RemoteId, known.Mailbox, true));
      }
      const bool was_sorted_here = known.Mailbox != target.Id && !folders_of_server_.contains(target.Id);
      if (was_sorted_here && !known.Deleted && !HasComeSince(known)) {
        changes.push_back(
            storage::MakeMoveSyncInfo(storage->account(), known.LocalId, known.RemoteId, known.Mailbox, target.Id));
      }
      // A second mail with the same Message-ID is stored, also when the client is restarted in between.
      const bool needs_text = !known.Deleted && !batch->bare.contains(mail.get());
      if ((needs_text && !GiveText(storage, copy, mail)) ||
          !storage->mailmeta_provider()->SetImported({copy->LocalId}, entity::kQueuedForUpload)) {
        return false;
      }
      if (!known.Deleted) adopted.push_back(copy);
      mail = nullptr;
    }
    std::erase(batch->mails, nullptr);
    if (!storage->search_provider()->IndexMailMetas(adopted) || !storage->sync_provider()->ApplyAndQueueAll(&changes)) {
      return false;
    }
    PublishChangesLater(storage->account().id, changes);
    return true;
  }

 private:
  // One that no other mail has taken, rather that of the same folder. Whoever wrote to himself has two. One that the
  // user has deleted since it was listed comes last. A script sends many within a second, of which the subject tells
  // the right one. Null: there is none.
  bool FindCopy(storage::AccountStorage* storage, const entity::Mailbox& target, const entity::MailMeta& earlier,
                entity::MailMetaPtr* copy) const {
    entity::MailMetas mails;
    if (!storage::FindSameMails(storage, earlier, storage::RowScope::kAll, &mails)) return false;
    std::erase_if(mails, [&](const entity::MailMetaPtr& mail) {
      const bool was_sent = target.Id == sent_folder_;
      const bool is_other = mail->Mailbox == sent_folder_ ? !was_sent : was_sent && !HasLeft(*mail, earlier);
      return is_other || !MayBe(*mail, earlier);
    });
    const auto best = std::ranges::min_element(mails, {}, [&](const entity::MailMetaPtr& mail) {
      return std::tuple(mail->Mailbox != target.Id, mail->Deleted, mail->Subject != earlier.Subject,
                        std::abs(mail->ReceivedDate - earlier.ReceivedDate));
    });
    if (best != mails.end()) *copy = *best;
    return true;
  }

  // No other has taken it. Who moved a mail out of his IMAP account there took it from the server, too: what lies in a
  // folder that only the earlier client had is a copy of its own, and the server keeps what it has.
  bool MayBe(const entity::MailMeta& mail, const entity::MailMeta& earlier) const {
    const bool is_own_copy = server_has_marks_ && !folders_of_server_.contains(earlier.Mailbox);
    return (!is_own_copy || mail.Mailbox == earlier.Mailbox) && mail.Imported == entity::kNotImported &&
           (storage::IsValidRemoteId(mail.RemoteId) || mail.RemoteId == entity::kIdOnItsWay);
  }

  // Into its folder, where only the user can have put it.
  bool HasComeSince(const entity::MailMeta& mail) const {
    const auto next = next_uids_.find(mail.Mailbox);
    return mail.RemoteId == entity::kIdOnItsWay ||
           (next != next_uids_.end() && storage::ParseUid(mail.RemoteId) >= next->second);
  }

  // What he sent takes none from elsewhere, unless he has moved or deleted it since the listing began: a mail that he
  // got would be longer, by the lines of the servers on its way.
  bool HasLeft(const entity::MailMeta& mail, const entity::MailMeta& sent) const {
    return (mail.Deleted || HasComeSince(mail)) && mail.Size == sent.Size;
  }

  // So that nobody has to ask the server for it.
  static bool GiveText(storage::AccountStorage* storage, const entity::MailMetaPtr& known,
                       const std::shared_ptr<entity::Mail>& mail) {
    if (known->Summary) return true;  // it has been read meanwhile
    const auto meta = std::make_shared<entity::MailMeta>(*known);
    meta->Summary = mail->meta->Summary;
    meta->HasAttachments = mail->meta->HasAttachments;
    meta->has_calendar = mail->meta->has_calendar;
    meta->HugeAttachmentChecked = true;
    mail->meta = meta;
    return storage::SaveMail(storage, mail);
  }

  const std::string sent_folder_;
  const std::set<std::string> folders_of_server_;
  const ServerListing::NextUids next_uids_;  // when the listing began
  const bool server_has_marks_;
};

// One at a time; on the UI thread.
struct RunningListing {
  std::unique_ptr<ServerListing> listing;
};

}  // namespace

void AccountSyncMailsState::Run() {
  AccountRecord& account = *context_->GetAccount();
  LOG(INFO) << "Migration account sync mails. " << account.qxId;
  is_server_skipped_ = account.currentMigrationType == kTakingMails;
  if (!is_server_skipped_) account.currentMigrationType = kTakingServerMails;
  RefreshUIAccountContext(account);
  if (!TakesMails(account)) return Finish();
  is_server_skipped_ ? ReadKnownFolders() : ListServer();
}

void AccountSyncMailsState::ListServer() {
  context_->ReportProgress(MigrationContext::kMailsStage, 0);  // the server may take its time
  const AccountRecord& account = *context_->GetAccount();
  const std::shared_ptr<platform::TaskRunner> here = platform::TaskRunner::Current();
  const auto answer = binder_.Bind([this](const shared::ErrorPtr& error) { DidListServer(error); });
  const auto begun = binder_.Bind([this](const ServerListing::NextUids& next_uids) { DidBeginListing(next_uids); });
  const double share = kHalf * context_->GetShareOfAccount();
  shared::PostTaskToMain([id = account.qxId, email = account.email, context = context_, here, answer, begun, share] {
    ServerListing::Events events;
    events.begun = [=](const ServerListing::NextUids& next_uids) {
      here->Post([reply = begun, next_uids]() mutable { reply(next_uids); });
    };
    events.progress = [=](double part) {
      here->Post([=] { context->ReportProgress(MigrationContext::kMailsStage, share * part); });
    };
    events.saved = [=](const std::string& mailbox, const std::vector<int64_t>& mails) {
      context->MailMigrateFinished(id, mailbox, mails);
    };
    events.done = [=](const shared::ErrorPtr& error) {
      platform::Lazy<RunningListing>::Get()->listing.reset();
      here->Post([reply = answer, error]() mutable { reply(error); });
    };
    auto& running = platform::Lazy<RunningListing>::Get()->listing;
    running = std::make_unique<ServerListing>(id, email, std::move(events));
    running->Start();
  });
}

// An interrupted import goes on with what the first listing found.
void AccountSyncMailsState::DidBeginListing(const ServerListing::NextUids& next_uids) {
  AccountRecord& account = *context_->GetAccount();
  for (const auto& [mailbox, uid] : next_uids) {
    account.mboxIndex.emplace(mailbox + std::string(kNextUid), static_cast<int32_t>(uid));
  }
  shared::PostTaskToDb([record = account] { StoreAccountRecord(record); });
}

void AccountSyncMailsState::DidListServer(const shared::ErrorPtr& error) {
  AccountRecord& account = *context_->GetAccount();
  if (error && storage::AccountPathProvider::GetInstance()->GetAccountPath(account.qxId).empty()) {
    account.currentMigrationType = kAccountDone;  // the user has removed it meanwhile
    return context_->ContinueWith(MakeAccountState());
  }
  // What came by IMAP lies here whole: it comes also where that server is gone for good.
  if (error && account.originalType == kOldImap && !account.wasHere && IsOfNetwork(error)) {
    LOG(WARNING) << "Migration without the server of account " << account.qxId;
    account.currentMigrationType = kTakingMails;
    is_server_skipped_ = true;
    return ReadKnownFolders();
  }
  if (error && error->category == shared::Error::kNet) {
    context_->refused.emplace(account.qxId, error);
    return context_->ContinueWith(std::make_unique<CheckAccountsState>());
  }
  if (error) return context_->Fail(error);
  account.mailboxesSynced = true;
  RefreshUIAccountContext(account);
  ReadKnownFolders();
}

void AccountSyncMailsState::ReadKnownFolders() {
  const bool posted = shared::PostTaskForResult(
      shared::QX_DB, [id = context_->GetAccount()->qxId] { return ReadMailboxes(id); },
      binder_.Bind([this](const entity::Mailboxes& mailboxes) { MakeMailboxes(mailboxes); }));
  if (!posted) context_->FailToStore("The databases are closed.");
}

void AccountSyncMailsState::MakeMailboxes(const entity::Mailboxes& known) {
  AccountRecord record = *context_->GetAccount();
  // An interrupted import goes on with the same folders. But those that were made before the server was asked may have
  // been taken away by its list, or have got other names.
  const bool was_begun = !record.accountMbox.empty();
  const bool are_there = std::ranges::all_of(record.accountMbox, [&](const auto& folder) {
    return std::ranges::find(known, folder.first, &entity::Mailbox::Id) != known.end();
  });
  if (was_begun && (are_there || CountTakenMails(record) > 0)) return LoadMailboxes();
  entity::Mailboxes listable;
  std::ranges::copy_if(known, std::back_inserter(listable), qx::IsListableRemoteMailbox);
  std::vector<EarlierFolder> folders = ReadFolders(record.accountPath);
  const bool was_listed = record.wasHere || !is_server_skipped_ || listable.size() > 1;  // each account has an inbox
  MappedFolders mapped =
      was_listed ? MapFoldersInto(KeyOf(record), std::move(folders), record.wasHere || was_begun ? known : listable)
                 : migration::MakeMailboxes(KeyOf(record), std::move(folders));
  LOG(INFO) << "Migration account save new mailboxes count " << mapped.mailboxes.size();
  record.accountMbox = std::move(mapped.numbers);
  const auto store = [record, made = mapped.mailboxes] {
    storage::AccountStorage* const storage = storage::GetAccountStorage(record.qxId);
    const auto insert = [&](const entity::Mailbox& mailbox) {
      return storage->mailbox_provider()->InsertMailbox(mailbox);
    };
    const bool stored = storage && storage->ExecuteInTransaction(
                                       [&] { return std::ranges::all_of(made, insert) && StoreAccountRecord(record); });
    return stored ? ReadMailboxes(record.qxId) : entity::Mailboxes();
  };
  const auto reply = [this, record](const entity::Mailboxes& mailboxes) {
    if (mailboxes.empty()) return context_->FailToStore("Folders cannot be stored.");
    *context_->GetAccount() = record;
    context_->MailboxMigrateFinished(record.qxId, mailboxes);
    LoadMailboxes();
  };
  if (!shared::PostTaskForResult(shared::QX_DB, store, binder_.Bind(reply))) reply({});
}

// What an account has that was here before may come from elsewhere than its server.
FolderImport::Sift AccountSyncMailsState::MakeSift() const {
  const AccountRecord& account = *context_->GetAccount();
  if (account.wasHere) return SiftKnownMails(account);
  const auto& folders = account.accountMbox;
  const auto sent =
      std::ranges::find(folders, int32_t{EarlierFolder::kSent}, [](const auto& each) { return each.second; });
  const auto copies = std::make_shared<ServerCopies>(account, sent == folders.end() ? "" : sent->first);
  return [copies](storage::AccountStorage* storage, const entity::Mailbox& target, MailBatch* batch) {
    return copies->Sift(storage, target, batch);
  };
}

void AccountSyncMailsState::LoadMailboxes() {
  const auto reply = [this](const entity::Mailboxes& mailboxes) {
    const MailLoader::Purpose listed = context_->GetAccount()->wasHere ? MailLoader::kLocal : MailLoader::kBesideServer;
    import_ = std::make_unique<FolderImport>(context_, is_server_skipped_ ? MailLoader::kBeforeServer : listed,
                                             is_server_skipped_ ? 1 : kHalf, MakeSift());
    import_->Start(mailboxes, [this] { Finish(); });
  };
  const bool posted = shared::PostTaskForResult(
      shared::QX_DB, [id = context_->GetAccount()->qxId] { return ReadMailboxes(id); }, binder_.Bind(reply));
  if (!posted) context_->FailToStore("The databases are closed.");
}

void AccountSyncMailsState::Finish() {
  FinishMails(context_, &binder_);
}

}  // namespace migration
