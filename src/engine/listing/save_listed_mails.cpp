/*
 * Stores one listing of a mailbox in a single transaction: mails that are known get bound to their
 * stored copies, unknown ones are taken from another folder or saved, and the rules run over the
 * newly saved ones. SaveListedMails first checks that the mailbox and its uid validity still hold,
 * then lets ListingSaver work inside the transaction. Only after its success are the rules
 * committed and the main thread, the calendar and the statistics told.
 */
#include "engine/listing/save_listed_mails.h"

#include <algorithm>
#include <iterator>
#include <set>

#include "engine/listing/mail_content_util.h"
#include "engine/listing/recv_temp_file_deleter.h"
#include "engine/rules/mail_filter_context.h"
#include "engine/server_ids/mail_changes.h"
#include "engine/server_ids/vanished_mails.h"
#include "engine/usage/mail_statistics.h"
#include "entity/account_traits.h"
#include "entity/migration_context.h"
#include "entity/migration_step.h"
#include "platform/base/log.h"
#include "protocol/base/error_code.h"
#include "shared/thread_manager.h"
#include "storage/account/account_config_provider.h"
#include "storage/app/main_storage.h"
#include "storage/calendar/meeting_mails.h"
#include "storage/mail/account_storage.h"
#include "storage/mail/mail_meta_provider.h"
#include "storage/mail/mailbox_provider.h"
#include "storage/mail/save_mail.h"
#include "storage/mail/search_provider.h"

namespace qx {
namespace {

constexpr const char* kName = "qx::SaveListedMails";

storage::ServerCopy MakeCopy(const entity::Mail& listed) {
  const entity::MailMeta& mail = *listed.meta;
  const entity::AccountTraits& traits = entity::TraitsOf(mail.account_kind);
  storage::ServerCopy copy;
  copy.remote_id = mail.RemoteId;
  copy.message_id = mail.MessageId;
  copy.sent_id = mail.SentId;
  copy.orig_date = mail.OrigDate;
  copy.received_date = mail.ReceivedDate;
  // Exchange servers list messages, and tell no size of one that they have cut. Others list headers: the subject that
  // is stored may have been read better, with the text.
  const bool lists_messages = !traits.keeps_ids && !traits.fetches_parts;
  const bool is_cut = std::ranges::any_of(listed.contents, [](const auto& content) { return !content->OrigBody; });
  copy.size = lists_messages && is_cut ? 0 : mail.Size;
  // A copy with size 0 gets the subject in each case. With a Size of 5000, a listed header carries
  // the size alone, a cut message carries 0 and the subject, and a message with all its bodies
  // carries both.
  if (lists_messages || copy.size == 0) copy.subject = mail.Subject;
  return copy;
}

// What was listed with its bodies is not counted again when it is fetched.
void CountReceived(int mailbox_type, std::vector<std::shared_ptr<entity::Mail>> mails) {
  // The vector came by value, so the caller's list keeps what is erased here.
  std::erase_if(mails, [](const auto& mail) { return mail->meta->LocalId == 0 || !mail->meta->Summary; });
  shared::PostTaskToMain([mailbox_type, mails = std::move(mails)] {
    for (const auto& mail : mails) MailReceivedStatistic(mailbox_type, *mail);
  });
}

shared::ErrorPtr MakeError(const storage::AccountStorage& storage) {
  const shared::ErrorPtr error = storage.GetLastError();
  // The storage may have no last error although a step failed; callers still get one to report.
  return error ? error : shared::MakeDatabaseError(0, kName, "Listed mails cannot be stored.");
}

// Does the part that runs inside the transaction, for one listing. It keeps a reference to the
// mailbox and plain pointers to the storage and the rules, so all three must outlive it.
class ListingSaver {
 public:
  ListingSaver(storage::AccountStorage* storage, const entity::Mailbox& mailbox, MailFilterContext* rules)
      : storage_(storage), mailbox_(mailbox), rules_(rules) {}

  // False makes SaveListedMails drop the whole result. A single mail that cannot be saved only
  // sets saved->error, and the loop goes on with the next.
  bool Save(const std::vector<std::shared_ptr<entity::Mail>>& mails, SavedMails* saved) {
    std::vector<storage::ServerCopy> copies;
    for (const auto& mail : mails) copies.push_back(MakeCopy(*mail));
    // Must come before the loop, which reads skip and mail_id from the copies. They are in the
    // order of the mails, so one index serves both vectors.
    if (!storage::BindServerCopies(storage_, mailbox_.Id, &copies, &saved->given)) return false;
    std::vector<int64_t> stored;
    const bool may_have_moved = MayHaveMoved();
    for (size_t i = 0; i < mails.size(); ++i) {
      if (copies[i].skip) continue;
      // Only a mail without a stored copy is looked for in other folders; if that gives 0 as well,
      // it is saved as new.
      if (copies[i].mail_id == 0 && may_have_moved) copies[i].mail_id = TakeMoved(*mails[i]->meta);
      if (copies[i].mail_id != 0) {
        stored.push_back(copies[i].mail_id);
      } else if (storage::SaveMail(storage_, mails[i])) {
        saved->mails.push_back(std::make_shared<const entity::MailMeta>(*mails[i]->meta));
      } else {
        LOG(ERROR) << "Save mail failed: " << mails[i]->meta->RemoteId << " of " << mailbox_;
        saved->error = MakeError(*storage_);
      }
    }
    // At this point saved->mails holds just the newly saved ones, so the rules do not run again
    // over mails that were stored before. A failure here is logged and does not undo the listing.
    if (!rules_->Apply(&saved->mails, true)) LOG(ERROR) << "Save filtered mail failed";
    entity::MailMetas known;
    // The known mails are read only now, after TakeMoved has changed some of them, so that they
    // are answered with their new mailbox and id.
    if (!storage_->search_provider()->IndexMailMetas(saved->mails) ||
        !storage_->mailmeta_provider()->GetMailMetasByIds(stored, &known)) {
      return false;
    }
    // Taken after the rules and before the known mails join. Of three listed mails with one
    // already stored, added gets two and mails three.
    saved->added = saved->mails;
    saved->mails.insert(saved->mails.end(), known.begin(), known.end());
    return true;
  }

  // They came here from other folders.
  const std::set<int64_t>& moved() const { return moved_; }

 private:
  // TakeMoved costs a search for each unknown mail, so it is tried only in accounts whose
  // migration record has this original type. Without a record the answer is false.
  bool MayHaveMoved() const {
    std::shared_ptr<const entity::AccountMigrationContext> record;
    return storage_->config_provider()->GetMigrationContext(&record) && record->originalType == migration::kOldImap;
  }

  // An old mail that came while the server was away, from another folder: it has been moved since. 0: there is none.
  int64_t TakeMoved(const entity::MailMeta& listed) {
    entity::MailMetas same;
    storage::MailMetaProvider* const provider = storage_->mailmeta_provider();
    storage::FindCopies(storage_, listed, mailbox_.Id, &same);
    // Being a copy is not enough: the mail must still wait to be reconciled and have lost its
    // server id. Others found by FindCopies are left where they are.
    const auto moved = std::ranges::find_if(same, [](const entity::MailMetaPtr& mail) {
      return mail->Imported == entity::kNotReconciled && mail->RemoteId == entity::kIdLost;
    });
    if (moved == same.end()) return 0;
    const int64_t id = (*moved)->LocalId;
    // Once the id and the import mark are set, the mail no longer fits the condition above, so a
    // second listed copy does not take it too. If a step fails the answer is 0, and Save stores
    // the listed mail as a new one.
    const bool stored = provider->MoveMails({id}, mailbox_) && provider->SetRemoteId(id, listed.RemoteId) &&
                        provider->SetImported({id}, entity::kNotImported);
    if (stored) moved_.insert(id);
    return stored ? id : 0;
  }

  storage::AccountStorage* const storage_;
  const entity::Mailbox& mailbox_;
  MailFilterContext* const rules_;
  std::set<int64_t> moved_;
};

}  // namespace

SavedMails SaveListedMails(const entity::Mailbox& mailbox, uint32_t uid_validity,
                           const std::vector<std::shared_ptr<entity::Mail>>& mails) {
  // Its destructor posts the deletion at every return, the early ones included. It is filled
  // before anything can fail, so files of mails that are not stored go as well.
  RecvTempFileDeleter deleter;
  for (const auto& mail : mails) {
    deleter.Add(mailbox.account_id, *mail);
    FillIfEmpty(mail);
  }
  SavedMails saved;
  storage::AccountStorage* const storage = storage::GetAccountStorage(mailbox.account_id);
  // Starts as the listing's own value, so that the comparison below passes for accounts whose ids
  // do not count per folder and for which nothing is read.
  uint32_t known = uid_validity;
  const bool is_counted = entity::TraitsOf(mailbox.account_kind).ids_count_per_folder;
  // A mailbox that is gone is no error: the result is empty and its error stays null, unlike in
  // the cases below.
  if (storage && !IsOnServer(storage, mailbox.Id)) {
    LOG(WARNING) << "List mail failure, mailbox doesn't exist. " << mailbox;
    return saved;
  }
  if (!storage || (is_counted && !storage->mailbox_provider()->GetUidValidity(mailbox.Id, &known))) {
    saved.error = shared::MakeDatabaseError(0, kName, "Listed mails cannot be stored.");
    return saved;
  }
  if (known != uid_validity) {  // the server has rebuilt the mailbox meanwhile
    saved.error = mail::MakeMailError("IMAP", mail::ErrorCode::UidValidityChanged);
    return saved;
  }
  // Declared before the saver, which keeps a pointer to it.
  MailFilterContext rules(storage);
  ListingSaver saver(storage, mailbox, &rules);
  if (!storage->ExecuteInTransaction([&] { return saver.Save(mails, &saved); })) {
    // Save may have filled in mails before it failed, and none of them may be answered as stored.
    saved = {};
    saved.error = MakeError(*storage);
    return saved;
  }
  // Waits for the transaction, so that nothing is committed for mails whose storing failed.
  rules.Commit();
  entity::MailMetas moved;
  // Picked from saved.mails rather than from the listing, because the stored metas carry the local
  // ids that the saver has noted.
  std::ranges::copy_if(saved.mails, std::back_inserter(moved),
                       [&](const auto& mail) { return saver.moved().contains(mail->LocalId); });
  if (!moved.empty()) shared::PostTaskToMain([id = mailbox.account_id, moved] { PublishRestoredMails(id, moved); });
  TellCalendar(mailbox.account_id, mails);
  CountReceived(mailbox.Type, mails);
  return saved;
}

void TellCalendar(int64_t account, const std::vector<std::shared_ptr<entity::Mail>>& mails) {
  std::vector<entity::MailPtr> with_calendar;
  // Mails with a LocalId of 0 are passed over, and the helper is not called when none is left.
  std::ranges::copy_if(mails, std::back_inserter(with_calendar),
                       [](const auto& mail) { return mail->meta->LocalId != 0 && mail->HasCalendarContent(true); });
  if (!with_calendar.empty()) shared::SaveCalendarHelper(with_calendar, account);
}

}  // namespace qx
