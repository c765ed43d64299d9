#include "engine/exchange/active_sync_delete_mail_job.h"

#include <algorithm>

#include "engine/listing/mail_list_service.h"
#include "engine/server_ids/vanished_mails.h"
#include "model/lookup/mailbox_cache_util.h"
#include "platform/base/log.h"
#include "shared/thread_manager.h"
#include "storage/app/main_storage.h"
#include "storage/mail/account_storage.h"
#include "storage/mail/mail_meta_provider.h"

namespace qx {

// What the user has thrown away himself must be known by then: a copy of the same mail among that stays.
void ActiveSyncDeleteMailJob::Run(const entity::Mailbox& mailbox, Mails mails, DoneCallback done) {
  done_ = std::move(done);
  const entity::Mailbox trash = cache::GetMailboxByType(mailbox.account_id, entity::kDeletedItems);
  if (knows_trash_ || deletes_for_good_ || trash.Id.empty() || trash.Id == mailbox.Id) {
    return DoReadBefore(mailbox, mails);
  }
  ListNewMails(trash, {}, kAllMails, 1,
               weak_.Bind([=, this](const shared::ErrorPtr& error, const entity::MailMetas&, const ListMailResult&) {
                 knows_trash_ = !error;
                 DoReadBefore(mailbox, mails);
               }));
}

void ActiveSyncDeleteMailJob::DoReadBefore(const entity::Mailbox& mailbox, const Mails& mails) {
  const auto did_delete = [this, mailbox](const shared::ErrorPtr& error) {
    const bool is_gone = error || deletes_for_good_ || !knows_trash_ || mailbox.Type == entity::kDeletedItems;
    is_gone ? Finish(error) : DoListTrash(mailbox.account_id);
  };
  const bool posted = shared::PostTaskForResult(
      shared::QX_DB, [account = mailbox.account_id, mails] { return ReadBefore(account, mails); },
      weak_.Bind([=, this](const Before& before) {
        before_ = before;
        DoDelete(mailbox, mails, did_delete);
      }));
  if (!posted) Finish(shared::MakeDatabaseError(0, "Database", "The client ends."));
}

ActiveSyncDeleteMailJob::Before ActiveSyncDeleteMailJob::ReadBefore(int64_t account, const Mails& mails) {
  Before before;
  storage::MailMetaProvider* const provider = storage::GetMailMetaProvider(account);
  if (!provider) return before;
  before.last_mail = provider->GetLastMailId();
  std::vector<int64_t> ids;
  entity::MailMetas metas;
  for (const storage::ServerPlace& mail : mails) ids.push_back(mail.mail_id);
  provider->GetMailMetasByIds(ids, &metas, storage::RowScope::kAll);
  for (const entity::MailMetaPtr& mail : metas) {
    if (!mail->MessageId.empty()) before.message_ids.insert(mail->MessageId);
  }
  return before;
}

void ActiveSyncDeleteMailJob::DoDelete(const entity::Mailbox& mailbox, const Mails& mails, DoneCallback done) {
  CollectionSync::Job job{.mailbox = mailbox, .mode = as::SyncRequestSerializer::kDelete, .names_ids = true};
  job.fill = [mails](auto*, as::SyncCollection* wanted) {
    for (const storage::ServerPlace& mail : mails) wanted->server_ids.push_back(mail.remote_id);
    return !mails.empty();
  };
  sync_.Run(std::move(job), std::move(done));
}

// From here on the mails are gone from their folder, whatever fails.
void ActiveSyncDeleteMailJob::DoListTrash(int64_t account) {
  const entity::Mailbox trash = cache::GetMailboxByType(account, entity::kDeletedItems);
  if (trash.Id.empty() || before_.message_ids.empty()) return Finish(nullptr);
  ListNewMails(trash, {}, kAllMails, 1,
               weak_.Bind([=, this](const shared::ErrorPtr& error, const entity::MailMetas&, const ListMailResult&) {
                 error ? Finish(nullptr) : DoFindCopies(trash);
               }));
}

void ActiveSyncDeleteMailJob::DoFindCopies(const entity::Mailbox& trash) {
  const bool posted = shared::PostTaskForResult(
      shared::QX_DB,
      [account = trash.account_id, id = trash.Id, before = before_] { return FindCopies(account, id, before); },
      weak_.Bind([=, this](const Mails& copies) {
        deletes_for_good_ = copies.empty();
        copies.empty() ? Finish(nullptr) : DoDeleteCopies(trash, copies);
      }));
  if (!posted) Finish(nullptr);
}

// Those that have come since. What lay there before is the user's.
ActiveSyncDeleteMailJob::Mails ActiveSyncDeleteMailJob::FindCopies(int64_t account, const std::string& trash,
                                                                   const Before& before) {
  storage::MailMetaProvider* const provider = storage::GetMailMetaProvider(account);
  Mails copies;
  for (const std::string& message_id : before.message_ids) {
    std::vector<int64_t> ids;
    entity::MailMetas mails;
    if (!provider || !provider->GetMailIdsByMessageId(message_id, &ids)) continue;
    std::erase_if(ids, [&](int64_t id) { return id <= before.last_mail; });
    provider->GetMailMetasByIds(ids, &mails);
    for (const entity::MailMetaPtr& mail : mails) {
      const bool is_copy = mail->Mailbox == trash && storage::IsValidRemoteId(mail->RemoteId);
      if (is_copy) copies.push_back({mail->LocalId, trash, mail->RemoteId});
    }
  }
  return copies;
}

void ActiveSyncDeleteMailJob::DoDeleteCopies(const entity::Mailbox& trash, const Mails& copies) {
  DoDelete(trash, copies, [=, this](const shared::ErrorPtr& error) {
    if (error) LOG(WARNING) << "Deleted mails stay in the server's trash: " << error;
    if (error) return Finish(nullptr);
    std::vector<int64_t> ids;
    for (const storage::ServerPlace& copy : copies) ids.push_back(copy.mail_id);
    RemoveMailsHere(trash.account_id, ids, weak_.Bind([this](const shared::ErrorPtr&) { Finish(nullptr); }));
  });
}

void ActiveSyncDeleteMailJob::Finish(const shared::ErrorPtr& error) {
  const DoneCallback done = done_;  // it may delete this
  done(error);
}

}  // namespace qx
