/*
 * Brings message files into a mailbox, by upload where the account's server takes messages and
 * otherwise by storing them locally. Before the work starts, the list of files is written to a
 * record on disk; each file that is settled leaves it, and the last one removes it.
 * GoOnWithImports reads the records that are left and starts them again, this time looking for
 * mails that have already arrived. Uploads all start at once, while local imports run one by one
 * through ImportEmlFileJob, which reads on QX_FILE and stores on QX_DB. Both kinds count their
 * files in Drop, which also gathers the failures.
 */
#include "engine/care/import_eml_files.h"

#include <algorithm>
#include <set>

#include "engine/care/import_record.h"
#include "engine/fetching/external_mail_service.h"
#include "engine/frame/flow_manager.h"
#include "engine/frame/mail_server.h"
#include "engine/listing/recv_temp_file_deleter.h"
#include "engine/uplink/sync_uplink_loop_scheduler.h"
#include "entity/account_traits.h"
#include "model/cache/accounts.h"
#include "model/lookup/mailbox_cache_util.h"
#include "model/notify/notification_center.h"
#include "platform/base/exit_manager.h"
#include "platform/base/ids.h"
#include "platform/base/log.h"
#include "platform/files/file.h"
#include "platform/files/files.h"
#include "platform/files/path.h"
#include "protocol/base/error_code.h"
#include "protocol/base/error_meaning.h"
#include "protocol/mime/message_header.h"
#include "shared/thread_manager.h"
#include "storage/account/account_path_provider.h"
#include "storage/account/vfs.h"
#include "storage/app/main_storage.h"
#include "storage/mail/account_storage.h"
#include "storage/mail/mail_meta_provider.h"
#include "storage/mail/save_mail.h"
#include "storage/mail/search_provider.h"

namespace qx {
namespace {

using Observer = notify::MailImportNotification::Observer;

constexpr int kPriority = 2;

struct FailureHook {
  ImportFailures failed;
};

void TellFailures(const entity::Mailbox& mailbox, const std::vector<std::string>& files) {
  // Without a hook, or without failures, nothing is told.
  const ImportFailures& failed = platform::Lazy<FailureHook>::Get()->failed;
  if (!files.empty() && failed) failed(mailbox, files);
}

// QX_FILE. The file is the user's own; "": it cannot be copied.
std::string CopyMessage(int64_t account, const std::string& path) {
  const std::string folder = storage::AccountPathProvider::GetInstance()->GetReceiveDir(account);
  // A fresh name keeps two dropped files of the same name apart.
  const std::string copy = platform::JoinPath(folder, platform::NewGuid());
  return platform::CreateFolder(folder) && platform::CopyPath(path, copy) ? copy : "";
}

// QX_DB.
bool IsStored(const entity::Mailbox& mailbox, const entity::MailMeta& mail) {
  storage::MailMetaProvider* const provider = storage::GetMailMetaProvider(mailbox.account_id);
  entity::MailMetas same;
  // The same message in another mailbox, or with another size, does not count, so it does not keep
  // this file from being stored.
  return provider && provider->FindSameMessages(mail, storage::RowScope::kLive, &same) &&
         std::ranges::any_of(same,
                             [&](const auto& one) { return one->Mailbox == mailbox.Id && one->Size == mail.Size; });
}

// QX_DB. once: one that is there already counts as stored, and gets no id.
bool StoreMail(const std::shared_ptr<entity::Mail>& mail, const entity::Mailbox& mailbox, const std::string& message,
               bool once) {
  RecvTempFileDeleter deleter;
  deleter.Add(mailbox.account_id, *mail);
  // The copy is not needed then. LocalId stays unset, by which Store can tell that nothing was
  // added.
  if (once && IsStored(mailbox, *mail->meta)) return platform::DeletePath(message, false);
  storage::AccountStorage* const storage = storage::GetAccountStorage(mailbox.account_id);
  // The mail and its search entry are saved together or not at all. Mails in the deleted items are
  // left out of the search.
  const bool stored = storage && storage->ExecuteInTransaction([&] {
    return storage::SaveMail(storage, mail) &&
           (mailbox.Type == entity::kDeletedItems || storage->search_provider()->AddMail(mail));
  });
  // The message file is filed under LocalId, so this has to follow the saving. If it cannot be
  // filed the copy is deleted, but the mail still counts as stored.
  if (!stored || !storage->vfs()->PutMessage(mail->meta->LocalId, message)) platform::DeletePath(message, false);
  return stored;
}

// The files of one drop. What is under way when the client ends stays in the record; a run that goes on with it may
// find that the last ones have got there.
struct DropFiles {
  entity::Mailbox mailbox;
  std::vector<std::string> paths;
  std::string record;  // "": none
  bool goes_on = false;
};

// Counts down the files of one drop. Settle must be called exactly once for each path, or the end
// is missed or comes too early.
class Drop {
 public:
  explicit Drop(const DropFiles& files) : mailbox_(files.mailbox), record_(files.record), left_(files.paths.size()) {}

 protected:
  // True: it was the last one.
  bool Settle(const std::string& path, const shared::ErrorPtr& error) {
    if (error) {
      LOG(ERROR) << "Import mail failed. File :" << path << ", error: " << error;
      failed_.push_back(path);
    }
    // With three files the count goes 2, 1, 0, and the third call returns true. Failed files count
    // as well, so one bad file does not hold up the end.
    const bool is_last = --left_ == 0;
    // A failed file leaves the record like a stored one, so it is reported once and not tried
    // again at the next start.
    shared::PostTaskToFile([record = record_, path, is_last] {
      is_last ? void(platform::DeletePath(record, false)) : SettleImport(record, path);
    });
    return is_last;
  }
  void TellFailed() const { TellFailures(mailbox_, failed_); }

  const entity::Mailbox mailbox_;

 private:
  const std::string record_;
  size_t left_;
  std::vector<std::string> failed_;
};

// Stores them here, one after the other, from the last to the first.
class LocalImport : public Drop, public std::enable_shared_from_this<LocalImport> {
 public:
  explicit LocalImport(const DropFiles& files) : Drop(files), goes_on_(files.goes_on), paths_(files.paths) {}

  void ImportNext() {
    // The list must not be empty here. Both ways in see to that: they pass over a drop or a record
    // without files.
    const std::string path = paths_.back();
    paths_.pop_back();
    LOG(INFO) << "Importing mail: " << path;
    const auto job = std::make_shared<ImportEmlFileJob>(mailbox_, goes_on_);
    // The callback holds the job, and the job holds the callback until it completes. Without this
    // the job would be gone when ImportNext returns, and its weakly bound replies would be
    // dropped.
    job->Run(path, [self = shared_from_this(), job, path](const shared::ErrorPtr& error, const entity::MailPtr& mail) {
      // No error and no mail means that it was there already: it is settled, but not announced as
      // new.
      if (mail) self->imported_.push_back(mail->meta);
      self->Settle(path, error) ? self->Finish() : self->ImportNext();
    });
  }

 private:
  void Finish() const {
    const cache::AccountMetaPtr account = cache::GetAccountMeta(mailbox_.account_id);
    if (!account) return;
    // All the new mails are announced together, and not at all when none was added.
    if (!imported_.empty()) {
      notify::MailImportNotification::GetList()->Notify(&Observer::OnMailImported, *account, mailbox_.Id, imported_);
    }
    TellFailed();
  }

  const bool goes_on_;
  std::vector<std::string> paths_;
  entity::MailMetas imported_;
};

// QX_FILE. Null: the file holds no mail.
entity::MailMetaPtr ReadHeader(const std::string& path) {
  // 1 << 20 is 1,048,576 bytes. Reading stops there, so a large attachment is not loaded just to
  // see the header.
  constexpr size_t kLongestHeader = 1 << 20;
  platform::File file;
  std::string start(kLongestHeader, '\0');
  const int64_t size = file.Open(path, platform::File::kRead) ? file.ReadAt(0, start.data(), start.size()) : -1;
  // A file of 3,000 bytes shrinks the buffer to 3,000. A failure gives -1, which without the lower
  // bound would turn into a huge size.
  start.resize(std::max<int64_t>(size, 0));
  mime::MessageHeader header;
  if (!header.Parse(start)) return nullptr;
  const auto mail = std::make_shared<entity::MailMeta>();
  header.FillMailMeta(mail.get());
  return mail;
}

// Sends them to a server, all at once: its sessions take them in turn, and read each when they send it.
class Upload : public Drop, public std::enable_shared_from_this<Upload> {
 public:
  // there: mails that the server already has, against which each file is compared; empty for a new
  // drop.
  Upload(const DropFiles& files, entity::MailMetas there) : Drop(files), there_(std::move(there)) {}

  void Start(const std::string& path) {
    LOG(INFO) << "Uploading mail: " << path;
    const auto reply = [self = shared_from_this(), path](const entity::MailMetaPtr& mail) { self->Append(path, mail); };
    // If the task cannot be posted, the file still has to be settled, so it goes on as one that
    // could not be read.
    if (!shared::PostTaskForResult(shared::QX_FILE, std::bind_front(ReadHeader, path), reply)) Append(path, nullptr);
  }

 private:
  void Append(const std::string& path, const entity::MailMetaPtr& mail) {
    if (!mail) return DidAppend(path, shared::MakeLogicError(1, "Logical", "Parse MIME failed"));
    const auto is_it = [&](const entity::MailMetaPtr& each) { return IsSameMessage(*each, *mail); };
    // It got there in an earlier run, so it is settled as a success without being sent again.
    if (std::ranges::any_of(there_, is_it)) return DidAppend(path, nullptr);
    MailServer::Of(mailbox_.account_kind)
        ->UploadMessage(
            mailbox_, path, mail->ReceivedDate, kPriority,
            [self = shared_from_this(), path](const shared::ErrorPtr& error) { self->DidAppend(path, error); });
  }

  void DidAppend(const std::string& path, const shared::ErrorPtr& error) {
    // Returning before Settle leaves the path in the record, where the next start finds it.
    if (mail::CodeOf(error) == mail::ErrorCode::Cancelled) return;  // the client ends
    // Comes before the check of the account, so that the record is cleared even if the account has
    // been removed.
    const bool is_last = Settle(path, error);
    const cache::AccountMetaPtr account = cache::GetAccountMeta(mailbox_.account_id);
    if (!is_last || !account) return;
    // Sent once, after the last answer, even if some of the files failed.
    notify::MailImportNotification::GetList()->Notify(&Observer::OnMailUploaded, *account, mailbox_.Id);
    TellFailed();
  }

  const entity::MailMetas there_;
};

void StartUpload(const DropFiles& files, const entity::MailMetas& there) {
  // The constructor already counts all the files, so one that is settled at once inside the loop
  // cannot be taken for the last. After the loop the pending callbacks keep the object alive.
  const auto upload = std::make_shared<Upload>(files, there);
  for (const std::string& path : files.paths) upload->Start(path);
}

// A computer that has just started may have no network yet, and a server may still count the connections of a client
// that was killed: the files wait, longer each time.
void GoOnWithUpload(const DropFiles& files, int64_t pause) {
  if (!cache::GetAccountMeta(files.mailbox.account_id)) return;  // removed meanwhile
  const auto go_on = [files, pause](const shared::ErrorPtr& error, const entity::MailMetas& there) {
    constexpr int64_t kFirstPauseMs = 10'000, kLongestPauseMs = 640'000;
    const mail::Meaning meaning = mail::MeaningOf(error);
    const bool may_answer_later = meaning == mail::Meaning::kNoConnection || meaning == mail::Meaning::kLater;
    // Other errors do not hold the files back; each then gets its own answer from the upload.
    if (!may_answer_later) return StartUpload(files, there);
    // Starting from 0, the pauses are 10, 20, 40, 80, 160, 320 and 640 seconds, and stay at 640
    // from then on.
    const int64_t next = std::clamp(2 * pause, kFirstPauseMs, kLongestPauseMs);
    // Handed to both the timer and the scheduler. The copies share one flag, so whichever comes
    // first goes on and the other does nothing; otherwise the files would be uploaded twice.
    const auto repeat = [files, next, waits = std::make_shared<bool>(true)] {
      if (std::exchange(*waits, false)) GoOnWithUpload(files, next);
    };
    shared::PostDelayedTask(shared::QX_MAIN, repeat, next);
    FlowManager::GetInstance()->Get<SyncUplinkLoopScheduler>()->RunWhenReached(files.mailbox.account_id, repeat);
  };
  // The newest mails of the mailbox show which files arrived before the client ended.
  MailServer::Of(files.mailbox.account_kind)->ReadNewestMails(files.mailbox, kPriority, go_on);
}

void Start(const DropFiles& files) {
  if (!entity::TraitsOf(files.mailbox.account_kind).takes_messages) {
    std::make_shared<LocalImport>(files)->ImportNext();
  } else {
    // A new drop is not compared with what is there, so a mail that the user drops again is sent
    // again.
    files.goes_on ? GoOnWithUpload(files, 0) : StartUpload(files, {});
  }
}

}  // namespace

bool ImportEmlFileJob::Run(const std::string& path, Callback callback) {
  // While one file is under way a second call is refused, and its callback is not kept.
  if (callback_) return false;
  callback_ = std::move(callback);
  const entity::AccountKey account{mailbox_.account_id, mailbox_.account_kind};
  const auto read = [account, path] {
    std::shared_ptr<entity::Mail> mail = ReadMailFile(account, path);
    // The copy is made only for a file that could be read as a mail, so a bad one leaves nothing
    // in the folder.
    return std::pair(mail, mail ? CopyMessage(account.id, path) : "");
  };
  const bool posted = shared::PostTaskForResult(
      shared::QX_FILE, read, weak_.Bind([this](const std::pair<std::shared_ptr<entity::Mail>, std::string>& file) {
        // An empty path, after a failed copy, does not stop the import: the parsed mail is still
        // stored.
        message_ = file.second;
        DidParseMIME(file.first);
      }));
  // Here the callback runs before Run returns.
  if (!posted) DidParseMIME(nullptr);
  return true;
}

void ImportEmlFileJob::DidParseMIME(const std::shared_ptr<entity::Mail>& mail) {
  if (!mail) return Complete(shared::MakeLogicError(1, "Logical", "Parse MIME failed"), nullptr);
  mail->meta->Mailbox = mailbox_.Id;
  // This mark tells ExportMailJob not to ask a server for the mail but to build it when its
  // message file is missing.
  mail->meta->RemoteId = entity::kOnlyHere;
  mail->meta->Imported = entity::kNothingToUpload;
  mail->meta->Unread = true;
  const cache::AccountInfoPtr account = cache::GetAccount(mailbox_.account_id);
  // Without a cached account just this step is left out; the mail is stored all the same.
  if (account) mail->meta->UpdateAtMe(account->config.GetUserName());
  Store(mail);
}

void ImportEmlFileJob::Store(const std::shared_ptr<entity::Mail>& mail) {
  // Captures a bare `this`. The posted reply is therefore bound weakly, while the direct call
  // below runs with the job still there.
  const auto reply = [this, mail](bool stored) {
    if (stored) return Complete(nullptr, mail->meta->LocalId != 0 ? mail : nullptr);
    Complete(shared::MakeDatabaseError(2, "Database", "Save mail failed"), nullptr);
  };
  const auto work = [mail, mailbox = mailbox_, message = message_, once = once_] {
    return StoreMail(mail, mailbox, message, once);
  };
  if (!shared::PostTaskForResult(shared::QX_DB, work, weak_.Bind(reply))) reply(false);
}

void ImportEmlFileJob::Complete(const shared::ErrorPtr& error, const entity::MailPtr& mail) {
  // The callback may hold the last reference to the job, as it does in LocalImport, so no member
  // may be used after this call.
  std::exchange(callback_, nullptr)(error, mail);
}

void ImportEmlFiles(const entity::Mailbox& mailbox, const std::vector<std::string>& paths) {
  // Without files the countdown would never reach its end, and LocalImport would take a path from
  // an empty list.
  if (paths.empty()) return;
  const std::string folder = storage::AccountPathProvider::GetInstance()->GetAccountPath(mailbox.account_id);
  const auto start = [mailbox, paths](const std::string& record) { Start({mailbox, paths, record}); };
  // The record is written before the first file starts, so a client that ends in between can still
  // go on with them.
  const auto write = [=] { return WriteImportRecord(folder, mailbox.Id, paths); };
  // If the task cannot be posted the import runs without a record, and so is not taken up again
  // after a restart.
  if (!shared::PostTaskForResult(shared::QX_FILE, write, start)) start("");
}

void GoOnWithImports(int64_t account) {
  const std::string folder = storage::AccountPathProvider::GetInstance()->GetAccountPath(account);
  shared::PostTaskForResult(
      shared::QX_FILE, [folder] { return ReadImportRecords(folder); },
      [account](const std::vector<ImportRecord>& records) {
        for (const ImportRecord& record : records) {
          const entity::Mailbox mailbox = cache::GetMailboxById(account, record.mailbox);
          // The mailbox may have gone since the drop. Its files are then reported as failed and
          // the record is deleted, so it does not come up at each start.
          if (!mailbox.Id.empty() && !record.files.empty()) {
            Start({mailbox, record.files, record.path, true});
            continue;
          }
          TellFailures(mailbox, record.files);
          shared::PostTaskToFile([path = record.path] { platform::DeletePath(path, false); });
        }
      });
}

void SetImportFailures(ImportFailures failed) {
  // Replaces a hook that was set earlier. Failures told before this call are not kept for it.
  platform::Lazy<FailureHook>::Get()->failed = std::move(failed);
}

}  // namespace qx
