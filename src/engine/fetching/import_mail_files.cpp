#include "engine/fetching/import_mail_files.h"

#include <deque>
#include <memory>

#include "engine/fetching/external_mail_service.h"
#include "engine/listing/recv_temp_file_deleter.h"
#include "model/cache/accounts.h"
#include "model/lookup/search_index_util.h"
#include "model/lookup/session_info.h"
#include "model/notify/notification_center.h"
#include "platform/base/log.h"
#include "protocol/base/operation_manager.h"
#include "protocol/imap/imap_operations.h"
#include "shared/thread_manager.h"
#include "storage/account/account_storage.h"
#include "storage/app/main_storage.h"
#include "storage/mail/save_mail.h"

namespace qx {
namespace {

using Observer = notify::MailImportNotification::Observer;
constexpr char kOnlyHere[] = "-4";

// QX_DB. Null: not stored.
entity::MailPtr Store(const std::shared_ptr<entity::Mail>& mail) {
  const int64_t account = mail->meta->account_id;
  RecvTempFileDeleter deleter;
  deleter.Add(account, *mail);
  storage::AccountStorage* const storage = storage::GetAccountStorage(account);
  const bool stored = storage && storage->ExecuteInTransaction([&] { return storage::SaveMail(storage, mail); });
  return stored ? mail : nullptr;
}

class ImportMailFilesFlow : public std::enable_shared_from_this<ImportMailFilesFlow> {
 public:
  ImportMailFilesFlow(const entity::Mailbox& mailbox, const std::vector<std::string>& paths)
      : mailbox_(mailbox), paths_(paths.begin(), paths.end()) {}

  void Next() {
    const cache::AccountMetaPtr account = cache::GetAccountMeta(mailbox_.account_id);
    if (!account) return;
    if (paths_.empty()) return Finish(*account);
    const std::string path = std::move(paths_.front());
    paths_.pop_front();
    account->type == entity::kImap ? Upload(path) : Import(path);
  }

 private:
  void Upload(const std::string& path) {
    constexpr int kPriority = 2;
    LOG(INFO) << "Uploading mail: " << path;
    const mail::SessionInfoPtr session = CreateReceivingSessionInfo(mailbox_.account_id);
    if (!session) return;
    auto operation = std::make_shared<mail::IMAPAppendMailOperation>(session, kPriority);
    operation->SetFolder(mailbox_.Id);
    operation->SetFilePath(path);
    operation->SetCallback([self = shared_from_this(), path](const shared::ErrorPtr& error, const mail::AppendResult&) {
      if (error) LOG(ERROR) << "Upload mail failed. File :" << path << ", error: " << error;
      self->Next();
    });
    mail::GetIMAPOperationManager()->Add(std::move(operation));
  }

  void Import(const std::string& path) {
    LOG(INFO) << "Importing mail: " << path;
    ReadMailFile(mailbox_.account_id, path,
                 [self = shared_from_this(), path](const std::shared_ptr<entity::Mail>& mail) {
                   if (mail) return self->DoStore(mail);
                   LOG(ERROR) << "Import mail failed. File :" << path;
                   self->Next();
                 });
  }

  void DoStore(const std::shared_ptr<entity::Mail>& mail) {
    mail->meta->Mailbox = mailbox_.Id;
    mail->meta->RemoteId = kOnlyHere;
    mail->meta->Unread = true;
    if (const cache::AccountMetaPtr account = cache::GetAccountMeta(mailbox_.account_id)) {
      mail->meta->UpdateAtMe(account->email);
    }
    mail->meta->Imported = entity::kNothingToUpload;
    shared::PostTaskForResult(
        shared::QX_DB, [mail] { return Store(mail); },
        [self = shared_from_this()](const entity::MailPtr& stored) {
          if (stored) self->imported_.push_back(stored->meta);
          self->Next();
        });
  }

  void Finish(const entity::AccountMeta& account) {
    notify::MailImportNotification* const list = notify::MailImportNotification::GetList();
    if (account.type == entity::kImap) return list->Notify(&Observer::OnMailUploaded, account, mailbox_.Id);
    if (imported_.empty()) return;
    if (mailbox_.Type != entity::kDeletedItems) search::SearchIndexUtil::AddIndex(account.id, imported_);
    list->Notify(&Observer::OnMailImported, account, mailbox_.Id, imported_);
  }

  const entity::Mailbox mailbox_;
  std::deque<std::string> paths_;
  entity::MailMetas imported_;
};

}  // namespace

void ImportMailFiles(const entity::Mailbox& mailbox, const std::vector<std::string>& paths) {
  std::make_shared<ImportMailFilesFlow>(mailbox, paths)->Next();
}

}  // namespace qx
