#include "engine/care/import_eml_files.h"

#include "engine/fetching/external_mail_service.h"
#include "engine/frame/mail_server.h"
#include "engine/listing/recv_temp_file_deleter.h"
#include "entity/account_traits.h"
#include "model/cache/accounts.h"
#include "model/notify/notification_center.h"
#include "platform/base/ids.h"
#include "platform/base/log.h"
#include "platform/files/file.h"
#include "platform/files/files.h"
#include "platform/files/path.h"
#include "protocol/mime/message_header.h"
#include "shared/thread_manager.h"
#include "storage/account/account_path_provider.h"
#include "storage/account/vfs.h"
#include "storage/app/main_storage.h"
#include "storage/mail/account_storage.h"
#include "storage/mail/save_mail.h"
#include "storage/mail/search_provider.h"

namespace qx {
namespace {

using Observer = notify::MailImportNotification::Observer;

// QX_FILE. The file is the user's own; "": it cannot be copied.
std::string CopyMessage(int64_t account, const std::string& path) {
  const std::string folder = storage::AccountPathProvider::GetInstance()->GetReceiveDir(account);
  const std::string copy = platform::JoinPath(folder, platform::NewGuid());
  return platform::CreateFolder(folder) && platform::CopyPath(path, copy) ? copy : "";
}

// QX_DB.
bool StoreMail(const std::shared_ptr<entity::Mail>& mail, const entity::Mailbox& mailbox, const std::string& message) {
  RecvTempFileDeleter deleter;
  deleter.Add(mailbox.account_id, *mail);
  storage::AccountStorage* const storage = storage::GetAccountStorage(mailbox.account_id);
  const bool stored = storage && storage->ExecuteInTransaction([&] {
    return storage::SaveMail(storage, mail) &&
           (mailbox.Type == entity::kDeletedItems || storage->search_provider()->AddMail(mail));
  });
  if (!stored || !storage->vfs()->PutMessage(mail->meta->LocalId, message)) platform::DeletePath(message, false);
  return stored;
}

// Files of one drop that are stored here, one after the other, from the last to the first.
class LocalImport : public std::enable_shared_from_this<LocalImport> {
 public:
  LocalImport(const entity::Mailbox& mailbox, const std::vector<std::string>& paths)
      : mailbox_(mailbox), paths_(paths) {}

  void ImportNext() {
    if (paths_.empty()) return Finish();
    const std::string path = paths_.back();
    paths_.pop_back();
    LOG(INFO) << "Importing mail: " << path;
    const auto job = std::make_shared<ImportEmlFileJob>(mailbox_);
    job->Run(path, [self = shared_from_this(), job, path](const shared::ErrorPtr& error, const entity::MailPtr& mail) {
      if (error) LOG(ERROR) << "Import mail failed. File :" << path << ", error: " << error;
      if (mail) self->imported_.push_back(mail->meta);
      self->ImportNext();
    });
  }

 private:
  void Finish() const {
    const cache::AccountMetaPtr account = cache::GetAccountMeta(mailbox_.account_id);
    if (imported_.empty() || !account) return;
    notify::MailImportNotification::GetList()->Notify(&Observer::OnMailImported, *account, mailbox_.Id, imported_);
  }

  const entity::Mailbox mailbox_;
  std::vector<std::string> paths_;
  entity::MailMetas imported_;
};

// QX_FILE. When the mail of a message file was received; 0: it is none.
int64_t ReadReceivedDate(const std::string& path) {
  constexpr size_t kLongestHeader = 1 << 20;
  platform::File file;
  std::string start(kLongestHeader, '\0');
  const int64_t size = file.Open(path, platform::File::kRead) ? file.ReadAt(0, start.data(), start.size()) : -1;
  start.resize(std::max<int64_t>(size, 0));
  mime::MessageHeader header;
  if (!header.Parse(start)) return 0;
  entity::MailMeta mail;
  header.FillMailMeta(&mail);
  return mail.ReceivedDate;
}

// Files of one drop that go to a server, all at once: its sessions take them in turn, and read each when they send it.
class Upload : public std::enable_shared_from_this<Upload> {
 public:
  Upload(const entity::Mailbox& mailbox, size_t count) : mailbox_(mailbox), left_(count) {}

  void Start(const std::string& path) {
    LOG(INFO) << "Uploading mail: " << path;
    const auto reply = [self = shared_from_this(), path](int64_t received) { self->Append(path, received); };
    if (!shared::PostTaskForResult(
            shared::QX_FILE, [path] { return ReadReceivedDate(path); }, reply))
      Append(path, 0);
  }

 private:
  void Append(const std::string& path, int64_t received) {
    if (received == 0) return DidAppend(path, shared::MakeLogicError(1, "Logical", "Parse MIME failed"));
    constexpr int kPriority = 2;
    MailServer::Of(mailbox_.account_kind)
        ->UploadMessage(
            mailbox_, path, received, kPriority,
            [self = shared_from_this(), path](const shared::ErrorPtr& error) { self->DidAppend(path, error); });
  }

  void DidAppend(const std::string& path, const shared::ErrorPtr& error) {
    if (error) LOG(ERROR) << "Upload mail failed. File :" << path << ", error: " << error;
    const cache::AccountMetaPtr account = cache::GetAccountMeta(mailbox_.account_id);
    if (--left_ > 0 || !account) return;
    notify::MailImportNotification::GetList()->Notify(&Observer::OnMailUploaded, *account, mailbox_.Id);
  }

  const entity::Mailbox mailbox_;
  size_t left_;
};

}  // namespace

bool ImportEmlFileJob::Run(const std::string& path, Callback callback) {
  if (callback_) return false;
  callback_ = std::move(callback);
  const entity::AccountKey account{mailbox_.account_id, mailbox_.account_kind};
  const auto read = [account, path] {
    std::shared_ptr<entity::Mail> mail = ReadMailFile(account, path);
    return std::pair(mail, mail ? CopyMessage(account.id, path) : "");
  };
  const bool posted = shared::PostTaskForResult(
      shared::QX_FILE, read, weak_.Bind([this](const std::pair<std::shared_ptr<entity::Mail>, std::string>& file) {
        message_ = file.second;
        DidParseMIME(file.first);
      }));
  if (!posted) DidParseMIME(nullptr);
  return true;
}

void ImportEmlFileJob::DidParseMIME(const std::shared_ptr<entity::Mail>& mail) {
  if (!mail) return Complete(shared::MakeLogicError(1, "Logical", "Parse MIME failed"), nullptr);
  mail->meta->Mailbox = mailbox_.Id;
  mail->meta->RemoteId = entity::kOnlyHere;
  mail->meta->Imported = entity::kNothingToUpload;
  mail->meta->Unread = true;
  const cache::AccountInfoPtr account = cache::GetAccount(mailbox_.account_id);
  if (account) mail->meta->UpdateAtMe(account->config.GetUserName());
  Store(mail);
}

void ImportEmlFileJob::Store(const std::shared_ptr<entity::Mail>& mail) {
  const auto reply = [this, mail](bool stored) {
    if (stored) return Complete(nullptr, mail);
    Complete(shared::MakeDatabaseError(2, "Database", "Save mail failed"), nullptr);
  };
  const auto work = [mail, mailbox = mailbox_, message = message_] { return StoreMail(mail, mailbox, message); };
  if (!shared::PostTaskForResult(shared::QX_DB, work, weak_.Bind(reply))) reply(false);
}

void ImportEmlFileJob::Complete(const shared::ErrorPtr& error, const entity::MailPtr& mail) {
  std::exchange(callback_, nullptr)(error, mail);
}

void ImportEmlFiles(const entity::Mailbox& mailbox, const std::vector<std::string>& paths) {
  if (paths.empty()) return;
  if (!entity::TraitsOf(mailbox.account_kind).takes_messages) {
    return std::make_shared<LocalImport>(mailbox, paths)->ImportNext();
  }
  const auto upload = std::make_shared<Upload>(mailbox, paths.size());
  for (const std::string& path : paths) upload->Start(path);
}

}  // namespace qx
