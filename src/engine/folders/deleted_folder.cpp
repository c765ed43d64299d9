#include "engine/folders/deleted_folder.h"

#include "storage/app/main_storage.h"
#include "storage/mail/account_storage.h"
#include "storage/mail/long_changes.h"
#include "storage/mail/mail_meta_provider.h"
#include "storage/mail/mailbox_provider.h"
#include "storage/mail/sync_provider.h"

namespace qx {
namespace {

bool KeepLeavingMails(storage::AccountStorage* storage, const std::string& mailbox) {
  std::vector<entity::SyncInfo> changes;
  if (!storage->sync_provider()->ReadAll(&changes)) return false;
  std::vector<int64_t> mails;
  for (const entity::SyncInfo& change : changes) {
    if (change.Type == entity::kMoveMail && change.Mailbox == mailbox) mails.push_back(change.MailId);
  }
  return storage->mailmeta_provider()->SetImported(mails, entity::kNothingToUpload);
}

// Of very many mails that he moves most may still lie there, when the client has ended on the way.
bool MoveNotedMails(storage::AccountStorage* storage, const std::string& mailbox) {
  storage::MailMetaProvider* const mails = storage->mailmeta_provider();
  storage::LongChanges* const noted = storage->sync_provider()->long_changes();
  int64_t last = 0;
  storage::LongChanges::Part part;
  while (noted->ReadPart(entity::kMoveMail, mails, &last, &part)) {
    std::vector<int64_t> leaving;
    for (const entity::MailMetaPtr& mail : part.mails) {
      if (mail->Mailbox == mailbox) leaving.push_back(mail->LocalId);
    }
    const auto settle = [noted](int64_t mail) { return noted->Settle(mail, entity::kMoveMail); };
    if (!mails->MoveMails(leaving, {.Id = part.target}) || !mails->SetAsBackup(leaving) ||
        !std::ranges::all_of(leaving, settle)) {
      return false;
    }
  }
  return true;
}

}  // namespace

std::optional<std::vector<int64_t>> DeleteFolderHere(int64_t account, const std::string& mailbox) {
  storage::AccountStorage* const storage = storage::GetAccountStorage(account);
  std::vector<int64_t> mails;
  const bool deleted = storage && storage->ExecuteInTransaction([&] {
    return KeepLeavingMails(storage, mailbox) && MoveNotedMails(storage, mailbox) &&
           storage->mailmeta_provider()->GetMailIdsOfMailbox(mailbox, &mails) && storage->DeleteLocalMailbox(mailbox) &&
           storage->mailbox_provider()->EndFolderChange(mailbox);
  });
  return deleted ? std::optional(mails) : std::nullopt;
}

}  // namespace qx
