/*
 * Brings files into an account's file store and removes them again in step with the rows.
 * TakeOverFile puts the file in place first and changes the attachment in memory last, so each
 * failure leaves that object alone. The deleting functions only post a task, which looks the
 * account up anew by its id, since it may be unloaded by then, and asks the database whether the
 * rows are really gone.
 */
#include "storage/mail/attachment_files.h"

#include <filesystem>

#include "platform/base/log.h"
#include "platform/files/files.h"
#include "platform/files/path.h"
#include "shared/thread_manager.h"
#include "storage/account/vfs.h"
#include "storage/mail/account_storage.h"
#include "storage/mail/attachment_provider.h"
#include "storage/mail/mail_meta_provider.h"

namespace storage {

bool TakeOverFile(AccountStorage* storage, const std::string& path, FileTransfer transfer,
                  entity::MailAttachment* attachment) {
  const std::string target = storage->vfs()->PathOf(attachment->LocalId);
  std::error_code error;
  std::string source = std::filesystem::canonical(path, error);  // of a link the file that it names
  const std::optional<platform::FileInfo> file = platform::GetFileInfo(source);
  if (error || !file || file->folder) {
    LOG(ERROR) << "TakeOverFile: no file of attachment " << attachment->LocalId;
    return false;
  }
  // A file that already lies in its place is neither moved nor copied; just the path and sizes are
  // set.
  if (!platform::IsSameFile(source, target)) {
    if (transfer == FileTransfer::kCopy) {
      const std::string copy = target + ".new";  // whole or not at all
      if (!platform::CreateFolder(platform::FolderOf(target)) || !platform::CopyPath(source, copy)) return false;
      // From here on the copy is what Put gets, so the caller's file stays.
      source = copy;
    }
    if (!storage->vfs()->Put(attachment->LocalId, source)) return false;
  }
  attachment->LocalPath = target;
  attachment->Size = attachment->TransferredSize = static_cast<uint64_t>(file->size);
  return true;
}

void DeleteFilesLater(int64_t account_id, std::vector<int64_t> attachment_ids) {
  if (attachment_ids.empty()) return;
  shared::PostTaskToDb([account_id, attachment_ids = std::move(attachment_ids)] {
    const AccountStorage* storage = GetAccountStorage(account_id);
    for (const int64_t id : attachment_ids) {
      // After a rollback the row is there again and its file stays, as it does when the row cannot
      // be read.
      if (storage && storage->attachment_provider()->IsDeleted(id)) storage->vfs()->Delete(id);
    }
  });
}

void DeleteMessageLater(int64_t account_id, int64_t mail_id) {
  shared::PostTaskToDb([account_id, mail_id] {
    const AccountStorage* storage = GetAccountStorage(account_id);
    entity::MailMetas left;
    // An empty list counts only if the read succeeded.
    if (storage && storage->mailmeta_provider()->GetMailMetasByIds({mail_id}, &left, RowScope::kAll) && left.empty()) {
      storage->vfs()->DeleteMessage(mail_id);
    }
  });
}

}  // namespace storage
