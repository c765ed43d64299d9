/*
 * Moves the mails that a deactivated account still has here into the account that replaced it, a
 * batch at a time. TakeOverKeptMails notes the job in the new account's settings, and
 * GoOnWithKeptMails runs one round of it: CopySome works on the database thread and hands a
 * Progress to DidCopySome. That one tells the observers and then starts the next round, waits for
 * the server's listing, or removes the old data. The place reached is stored with each batch, so a
 * later start can pick the job up there.
 */
#include "engine/care/kept_mails.h"

#include <algorithm>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "engine/accounts/account_life_span.h"
#include "engine/downlink/downlink_service.h"
#include "entity/account_state.h"
#include "entity/account_traits.h"
#include "model/cache/accounts.h"
#include "model/lookup/listable_mailbox.h"
#include "model/lookup/mailbox_cache_util.h"
#include "model/notify/notification_center.h"
#include "platform/base/ids.h"
#include "platform/base/log.h"
#include "platform/files/files.h"
#include "platform/files/path.h"
#include "protocol/base/error_meaning.h"
#include "protocol/imap/folder_name.h"
#include "shared/thread_manager.h"
#include "storage/account/account_config_provider.h"
#include "storage/account/account_path_provider.h"
#include "storage/account/vfs.h"
#include "storage/app/account_meta_provider.h"
#include "storage/app/main_storage.h"
#include "storage/mail/account_storage.h"
#include "storage/mail/attachment_provider.h"
#include "storage/mail/local_mailboxes.h"
#include "storage/mail/mail_content_provider.h"
#include "storage/mail/mail_meta_provider.h"
#include "storage/mail/mailbox_provider.h"
#include "storage/mail/save_mail.h"
#include "storage/mail/search_provider.h"

namespace qx {
namespace {

// In the settings of the new account: whose mails are still to come, the last one that has, and whether the mails of
// the server have come before them.
constexpr char kRemovedAccount[] = "KeptMailsOf", kLastMail[] = "KeptMailsUpTo", kListed[] = "KeptMailsListed";

// One listing brings all that the server has. An IMAP server tells it by and by, as the mails come home.
bool ListingTellsAll(entity::AccountKind kind) {
  return entity::TraitsOf(kind).listing_tells_changes;
}

// What one round on the database thread reports back. It begins as kFailed, so an early return
// from CopySome makes DidCopySome do nothing, least of all remove old data.
struct Progress {
  enum State { kFailed, kWaiting, kCopying, kEnded } state = kFailed;
  int64_t removed = 0;
  entity::Mailboxes mailboxes;                     // all, where one was made
  std::map<std::string, entity::MailMetas> mails;  // that have come, by their mailboxes
};

// All that follows runs on QX_DB.
class KeptMails {
 public:
  KeptMails(storage::AccountStorage* from, storage::AccountStorage* to, Progress* progress)
      : from_(from), to_(to), progress_(progress) {}

  // Some more, in one transaction with the note of how far it has got.
  bool CopyNext() {
    // The limits are looked at before each mail, so a batch can pass 16 MiB by its last one: after
    // 15 MiB a mail of 10 MiB is still taken. Mails that are passed over count towards the 100 but
    // add no bytes.
    constexpr size_t kMostMails = 100;
    constexpr int64_t kMostBytes = 16 << 20;
    int64_t last = 0, bytes = 0;
    size_t count = 0;
    to_->config_provider()->Get(kLastMail, &last);
    std::map<int64_t, const entity::Mailbox*> mails;
    // The map below points into this list, so it has to live, unchanged, until the batch is done.
    entity::Mailboxes mailboxes;
    if (!from_->mailbox_provider()->ReadMailboxes(&mailboxes) || !FindMails(mailboxes, &mails)) return false;
    return to_->ExecuteInTransaction([&] {
      // Ids are in ascending order across the mailboxes, and the last one is not repeated: with 3,
      // 7 and 9 and a last of 7, this begins at 9.
      auto next = mails.upper_bound(last);
      for (; next != mails.end() && count < kMostMails && bytes < kMostBytes; ++next, ++count) {
        if (!Copy(next->first, *next->second, &bytes)) return false;
        last = next->first;
      }
      // A batch that takes exactly the last mail ends the job without an empty round after it.
      progress_->state = next == mails.end() ? Progress::kEnded : Progress::kCopying;
      return to_->config_provider()->Set(kLastMail, last);
    });
  }

 private:
  // One mailbox that cannot be read fails the whole batch. Going on without it would move the mark
  // past its mails, and they would be lost when the old data go.
  bool FindMails(const entity::Mailboxes& mailboxes, std::map<int64_t, const entity::Mailbox*>* mails) const {
    return std::ranges::all_of(mailboxes, [&](const entity::Mailbox& mailbox) {
      std::vector<int64_t> ids;
      if (mailbox.Type == entity::kLocalTemporary || mailbox.Type == entity::kLocalRecycleBin) return true;
      if (!from_->mailmeta_provider()->GetMailIdsOfMailbox(mailbox.Id, &ids)) return false;
      for (const int64_t id : ids) mails->emplace(id, &mailbox);
      return true;
    });
  }

  // True also for a mail that is passed over, so that the mark moves on beyond it; false fails the
  // batch.
  bool Copy(int64_t id, const entity::Mailbox& mailbox, int64_t* bytes) {
    entity::MailMetas metas;
    std::vector<entity::MailContentPtr> contents;
    std::vector<entity::MailAttachmentPtr> files;
    const auto mail = std::make_shared<entity::Mail>();
    if (!from_->mailmeta_provider()->GetMailMetasByIds({id}, &metas) ||
        !from_->content_provider()->QueryByMailId(id, false, &contents) ||
        !from_->attachment_provider()->GetAttachmentsByMailId(id, &files, &mail->huge_attachments)) {
      return false;
    }
    // Of some only the header was ever here.
    const bool has_text =
        std::ranges::any_of(contents, [](const auto& content) { return content->OrigBody != nullptr; });
    if (metas.empty() || !has_text || IsHere(*metas[0])) return true;
    *bytes += metas[0]->Size;
    mail->meta = std::make_shared<entity::MailMeta>(*metas[0]);
    mail->meta->LocalId = 0;
    mail->meta->account_id = to_->account().id;
    mail->meta->account_kind = to_->account().kind;
    mail->meta->RemoteId = entity::kOnlyHere;
    mail->meta->Imported = entity::kNothingToUpload;
    for (const entity::MailContentPtr& content : contents) mail->contents.push_back(Convert(*content));
    for (const entity::MailAttachmentPtr& file : files) mail->attachments.push_back(Convert(*file));
    // The folder comes first: Save files the mail in the progress under the mailbox id that is set
    // here.
    return FindFolder(mailbox, &mail->meta->Mailbox) && Save(id, mail);
  }

  // From its server, or from an earlier account.
  bool IsHere(const entity::MailMeta& mail) const {
    std::vector<int64_t> same;
    // A mail without a Message-ID cannot be compared, so it counts as not here and is copied.
    return !mail.MessageId.empty() && to_->mailmeta_provider()->GetMailIdsByMessageId(mail.MessageId, &same) &&
           !same.empty();
  }

  entity::MailContentPtr Convert(const entity::MailContent& old) const {
    entity::MailContentPtr content = entity::CreateMailContentForAccountType(to_->account().kind);
    // Assigns the common part alone, so the object keeps the type that the new account's kind
    // needs. The two fields below go along only if both sides have them.
    static_cast<entity::MailContent&>(*content) = old;
    const auto* const part = dynamic_cast<const entity::IMFMailContent*>(&old);
    if (auto* const own = dynamic_cast<entity::IMFMailContent*>(content.get()); own && part) {
      own->Charset = part->Charset;
      own->TransferEncoding = part->TransferEncoding;
    }
    return content;
  }

  entity::MailAttachmentPtr Convert(const entity::MailAttachment& old) const {
    entity::MailAttachmentPtr file = entity::CreateMailAttachmentForAccountType(to_->account().kind);
    static_cast<entity::MailAttachment&>(*file) = old;
    file->account_id = to_->account().id;
    file->download_path.clear();  // the stored file is copied, and stays until all has come
    return file;
  }

  // Beside those of the server, which may have the same names.
  bool FindFolder(const entity::Mailbox& old, std::string* id) {
    const entity::AccountTraits& traits = entity::TraitsOf(to_->account().kind);
    storage::MailboxProvider* const provider = to_->mailbox_provider();
    entity::Mailbox folder{.account_id = to_->account().id, .account_kind = to_->account().kind};
    const std::string name = storage::GetDefaultMailboxName(old.Type);  // an IMAP server says "INBOX"
    // The name with its ending is also how later mails and later rounds find the folder again, so
    // a change of either would begin a second folder. Old folders that come to the same name share
    // one.
    folder.DisplayName = (name.empty() ? old.DisplayName : name) + "（保留）";
    folder.Type = entity::kUserFolder;
    // IsListed passes over folders that are kNotOnServer, so a folder made here does not keep the
    // job waiting for a listing that never comes.
    folder.SyncState = traits.keeps_folders ? entity::kNotOnServer : entity::kMadeHere;
    entity::Mailboxes mailboxes;
    if (!provider->ReadMailboxes(&mailboxes)) return false;
    const auto made = std::ranges::find_if(mailboxes, [&](const entity::Mailbox& each) {
      return each.DisplayName == folder.DisplayName && each.SyncState == folder.SyncState && each.IsTopLevel();
    });
    if (made != mailboxes.end()) {
      *id = made->Id;
      return true;
    }
    mail::EncodeIMAPFolderName(folder.DisplayName, &folder.Id);
    constexpr int kFirstOfUser = 1000;
    // Where folders have numbers, the condition itself replaces the encoded name with the first
    // free one: if 1000 and 1001 are taken, the id is "1002". Elsewhere the name from above stays.
    for (int number = kFirstOfUser;
         traits.numbers_folders && provider->HasMailbox(folder.Id = std::to_string(number));) {
      ++number;
    }
    *id = folder.Id;
    // Reads the list again with the new folder in it, for the cache that DidCopySome brings up to
    // date.
    return provider->InsertMailbox(folder) && provider->ReadMailboxes(&progress_->mailboxes);
  }

  bool Save(int64_t old_id, const std::shared_ptr<entity::Mail>& mail) {
    // Counts the attachment files that exist, before and after saving. Of three files with one
    // long gone, two must be there both times; one that gets lost on the way fails the batch, as
    // the old data would be removed later.
    const auto count_files = [&] {
      return std::ranges::count_if(mail->attachments,
                                   [](const auto& file) { return platform::PathExists(file->LocalPath); });
    };
    const auto files = count_files();
    if (!storage::SaveMail(to_, mail) || count_files() != files || !to_->search_provider()->AddMail(mail)) return false;
    progress_->mails[mail->meta->Mailbox].push_back(mail->meta);
    const std::string message = from_->vfs()->MessagePathOf(old_id);
    if (!platform::PathExists(message)) return true;
    const std::string folder = storage::AccountPathProvider::GetInstance()->GetReceiveDir(to_->account().id);
    // Works on a copy, because the old account must stay whole until the job has ended: a failed
    // batch is done again from it.
    const std::string copy = platform::JoinPath(folder, platform::NewGuid());
    return platform::CreateFolder(folder) && platform::CopyPath(message, copy) &&
           to_->vfs()->PutMessage(mail->meta->LocalId, copy);
  }

  storage::AccountStorage* const from_;
  storage::AccountStorage* const to_;
  Progress* const progress_;
};

// Else mails would come that the server has, too.
bool IsListed(storage::AccountStorage* storage) {
  int64_t listed = 0;
  if (ListingTellsAll(storage->account().kind)) return storage->config_provider()->Get(kListed, &listed) && listed;
  entity::Mailboxes mailboxes;
  return storage->mailbox_provider()->ReadMailboxes(&mailboxes) &&
         std::ranges::all_of(mailboxes, [&](const entity::Mailbox& mailbox) {
           storage::AgreedStatus agreed;
           // Just the inbox and the sent folder have to be complete; the others do not hold up the
           // copying.
           const bool counts = mailbox.Type == entity::kInbox || mailbox.Type == entity::kSent;
           return !counts || !mailbox.Selectable || mailbox.SyncState == entity::kNotOnServer ||
                  (storage->mailbox_provider()->GetAgreedStatus(mailbox.Id, &agreed) && agreed.complete);
         });
}

Progress CopySome(int64_t account) {
  Progress progress;
  storage::AccountStorage* const storage = storage::GetAccountStorage(account);
  if (!storage || !storage->config_provider()->Get(kRemovedAccount, &progress.removed)) return progress;
  entity::AccountMeta removed;
  removed.id = progress.removed;
  const bool is_kept = storage::MainStorage::GetInstance()->account_meta_provider()->ReadById(&removed) &&
                       removed.valid == entity::kAccountDeactivated && !storage::GetAccountStorage(removed.id);
  if (!is_kept) {  // the user has brought it back, or deleted it
    // Without the note the job is over for good. The state stays kFailed, not kEnded, so the data
    // of an account that is in use again are not removed.
    storage->config_provider()->Remove(kRemovedAccount);
    return progress;
  }
  if (!IsListed(storage)) {
    progress.state = Progress::kWaiting;
    return progress;
  }
  // Open for this round alone, so it is closed again before DidCopySome has the old data removed.
  storage::AccountStorage kept(removed.key(), removed.data_path);
  if (kept.Initialize() && KeptMails(&kept, storage, &progress).CopyNext()) {
    // The batch is already stored here. If the run ends before the note is gone, the next one
    // finds no mail after the mark and comes to kEnded again.
    if (progress.state == Progress::kEnded) storage->config_provider()->Remove(kRemovedAccount);
    return progress;
  }
  LOG(ERROR) << "Kept mails of account " << removed.id << " have not come into account " << account;
  return {};
}

void TryLater(int64_t account, int64_t minutes = 1) {
  shared::PostDelayedTask(
      shared::QX_MAIN, [account] { GoOnWithKeptMails(account); }, minutes * 60'000);
}

// Lists one folder after the other, from the back, and calls itself with the rest from the
// callback. Not until the list is empty is kListed set, so a failure halfway leaves the account as
// not listed.
void ListFolders(int64_t account, entity::Mailboxes folders) {
  if (folders.empty()) {
    const auto note = [account] {
      storage::AccountConfigProvider* const config = storage::GetAccountConfigProvider(account);
      return config && config->Set(kListed, 1);
    };
    shared::PostTaskForResult(shared::QX_DB, note, [account](bool noted) {
      if (noted) GoOnWithKeptMails(account);
    });
    return;
  }
  const entity::Mailbox folder = std::move(folders.back());
  folders.pop_back();
  BringIntoStep(folder, 1, [=](const shared::ErrorPtr& error) {
    const bool is_folder_gone = error && error->category == shared::Error::kLogic;
    if (!error || is_folder_gone) return ListFolders(account, folders);
    // Servers lock an account after a few refused logins: then the next start tries again. All folders are listed anew.
    constexpr int64_t kPauseMinutes = 10;
    if (!mail::IsSignInError(error)) TryLater(account, kPauseMinutes);
  });
}

void WaitForServer(const entity::AccountMeta& account) {
  if (!ListingTellsAll(account.type)) return TryLater(account.id);
  entity::Mailboxes folders = cache::GetMailboxes(account.id);
  std::erase_if(folders, [](const entity::Mailbox& folder) { return !folder.Selectable || !CanListNewMails(folder); });
  // No folders may just mean that none are known yet. ListFolders would take an empty list for a
  // finished one and set kListed, so this asks again in a minute.
  folders.empty() ? TryLater(account.id) : ListFolders(account.id, folders);
}

void DidCopySome(int64_t account, const Progress& progress) {
  const cache::AccountMetaPtr meta = cache::GetAccountMeta(account);
  if (!meta || progress.state == Progress::kFailed) return;  // the next start tries again
  // Empty says that this round made no folder, not that the account has none. The cache gets the
  // folders before the observers hear of mails in them.
  if (!progress.mailboxes.empty()) cache::UpdateMailboxes(account, progress.mailboxes);
  for (const auto& [mailbox, mails] : progress.mails) {
    notify::MailImportNotification::GetList()->Notify(&notify::MailImportNotification::Observer::OnMailImported, *meta,
                                                      mailbox, mails);
  }
  if (progress.state == Progress::kEnded) return AccountLifeSpan::DoRemoveDeactive(progress.removed);
  if (progress.state == Progress::kWaiting) return WaitForServer(*meta);
  shared::PostTaskToMain([account] { GoOnWithKeptMails(account); });
}

}  // namespace

void TakeOverKeptMails(int64_t removed, int64_t account) {
  const cache::AccountMetaPtr meta = cache::GetAccountMeta(account);
  // For other kinds nothing is noted, so no round will copy their mails or remove the old account.
  if (!meta || (!ListingTellsAll(meta->type) && !entity::TraitsOf(meta->type).ids_count_per_folder)) return;
  const auto note = [=] {
    storage::AccountConfigProvider* const config = storage::GetAccountConfigProvider(account);
    // The removed account comes last, since its note is what makes CopySome begin. By then the
    // mark and the listing of an earlier job are reset.
    return config && config->Set(kLastMail, 0) && config->Set(kListed, 0) && config->Set(kRemovedAccount, removed);
  };
  shared::PostTaskForResult(shared::QX_DB, note, [account](bool noted) {
    if (noted) GoOnWithKeptMails(account);
  });
}

void GoOnWithKeptMails(int64_t account) {
  shared::PostTaskForResult(
      shared::QX_DB, [account] { return CopySome(account); },
      [account](const Progress& progress) { DidCopySome(account, progress); });
}

}  // namespace qx
