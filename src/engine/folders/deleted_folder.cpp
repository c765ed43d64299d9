#include "engine/folders/deleted_folder.h"

#include <algorithm>
#include <iterator>

#include "storage/app/main_storage.h"
#include "storage/mail/account_storage.h"
#include "storage/mail/local_mailboxes.h"
#include "storage/mail/long_changes.h"
#include "storage/mail/mail_meta_provider.h"
#include "storage/mail/mail_property_provider.h"
#include "storage/mail/mailbox_provider.h"
#include "storage/mail/server_ids.h"
#include "storage/mail/sync_provider.h"

namespace qx {
namespace {

bool RestoreComingMails(storage::AccountStorage* storage, const std::string& mailbox, entity::MailMetas* restored) {
  std::vector<entity::SyncInfo> changes, moves;
  if (!storage->sync_provider()->ReadAll(&changes)) return false;
  std::vector<int64_t> queued, mails;
  for (entity::SyncInfo& change : changes) {
    if (change.Type == entity::kSaveDraft && change.Mailbox == mailbox && !change.MailboxDest.empty()) {
      std::swap(change.Mailbox, change.MailboxDest);  // the upload of one that is only here knows where it was
      change.RemoteId = entity::kIdLost;
    } else if (change.Type != entity::kMoveMail || change.MailboxDest != mailbox) {
      continue;
    }
    moves.push_back(change);
    queued.push_back(change.LocalId);
    mails.push_back(change.MailId);
  }
  if (!storage::RestoreRefusedMoves(storage, moves) || !storage->sync_provider()->RemoveSyncInfos(queued) ||
      !storage->mailmeta_provider()->GetMailMetasByIds(mails, restored)) {
    return false;
  }
  std::erase_if(*restored, [&](const entity::MailMetaPtr& mail) { return mail->Mailbox == mailbox; });
  return true;
}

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

std::optional<DeletedFolder> DeleteFolderHere(int64_t account, const std::string& mailbox) {
  storage::AccountStorage* const storage = storage::GetAccountStorage(account);
  DeletedFolder folder;
  const bool deleted = storage && storage->ExecuteInTransaction([&] {
    return RestoreComingMails(storage, mailbox, &folder.restored) && KeepLeavingMails(storage, mailbox) &&
           MoveNotedMails(storage, mailbox) &&
           storage->mailmeta_provider()->GetMailIdsOfMailbox(mailbox, &folder.removed) &&
           storage->DeleteLocalMailbox(mailbox) && storage->mailbox_provider()->EndFolderChange(mailbox);
  });
  return deleted ? std::optional(folder) : std::nullopt;
}

bool RemoveVanishedFolder(storage::AccountStorage* storage, const entity::Mailbox& mailbox, bool keep_mails,
                          std::vector<int64_t>* removed_mails) {
  storage::MailMetaProvider* const mails = storage->mailmeta_provider();
  std::vector<int64_t> before, after;
  const bool removed = mails->GetMailIdsOfMailbox(mailbox.Id, &before) &&
                       (keep_mails ? mails->SetImportedInMailbox(mailbox.Id, entity::kNothingToUpload)
                                   : mails->RetainMailsOnlyHere(mailbox.Id)) &&
                       storage->RemoveMailbox(mailbox) && mails->GetMailIdsOfMailbox(mailbox.Id, &after);
  std::ranges::sort(before);
  std::ranges::sort(after);
  std::ranges::set_difference(before, after, std::back_inserter(*removed_mails));
  return removed;
}

bool RescueDrafts(storage::AccountStorage* storage, const entity::Mailbox& mailbox) {
  storage::MailMetaProvider* const mails = storage->mailmeta_provider();
  std::vector<int64_t> waiting, tried;
  if (!mails->GetMailIdsByMarker(mailbox.Id, entity::kToBeUploaded, &waiting) ||
      !mails->GetMailIdsByMarker(mailbox.Id, entity::kIdOnItsWay, &tried)) {
    return false;
  }
  for (const int64_t id : tried) {  // one that the user is moving there is on the server, in its old folder
    std::vector<entity::SyncInfo> queued;
    if (!storage->sync_provider()->ReadByMail(id, &queued)) return false;
    if (std::ranges::count(queued, entity::kMoveMail, &entity::SyncInfo::Type) == 0) waiting.push_back(id);
  }
  return std::ranges::all_of(waiting, [&](int64_t id) { return storage->property_provider()->SetDraftId(id, id); }) &&
         mails->MoveMails(waiting, {.Id = storage::GetLocalDraftMailboxId(storage->account())});
}

}  // namespace qx
