/*
 * Stores, moves or deletes the mail of the writing window, each flow in the database of an
 * account. A flow copies the mail it is given and passes its work to Store, which runs it on QX_DB
 * and brings back success and the list of changes. The reply publishes those changes first and
 * calls the caller's callback last. The jobs and replies hold copies of all they need and never
 * the flow object, so that may be destroyed early.
 */
#include "engine/sending/write_mail_flows.h"

#include <typeinfo>

#include "engine/sending/missing_folders.h"
#include "engine/sending/schedule_mail_checker.h"
#include "engine/server_ids/mail_changes.h"
#include "entity/send_state.h"
#include "model/lookup/update_cache.h"
#include "platform/base/log.h"
#include "shared/thread_manager.h"
#include "storage/app/main_storage.h"
#include "storage/mail/account_storage.h"
#include "storage/mail/local_mailboxes.h"
#include "storage/mail/mail_property_provider.h"
#include "storage/mail/save_mail.h"

namespace qx {
namespace {

// The flows work on this copy: Switch, for one, rewrites its account and ids while the caller
// still holds the original.
std::shared_ptr<entity::Mail> Copy(const entity::Mail& mail) {
  auto copy = std::make_shared<entity::Mail>();
  copy->CopyFrom(mail);
  return copy;
}

// Mail 12 of type 0 with reference 7 and no drafts gives "12 type 0 ref_id 7 draft_id 0 auto_id
// 0". The id is read at each call, so the start and finish lines of one saving may differ.
std::string Describe(const entity::Mail& mail, const storage::WrittenMailLinks& links) {
  return std::to_string(mail.meta->LocalId) + " type " + std::to_string(links.type) + " ref_id " +
         std::to_string(links.ref) + " draft_id " + std::to_string(links.draft) + " auto_id " +
         std::to_string(links.auto_draft);
}

// The defaults mean failure, which is what a reply gets when no work could run.
struct Stored {
  bool success = false;
  storage::MailChanges changes;
};

// `work` runs with the account's storage on QX_DB, `reply` then here.
void Store(int64_t account, const char* no_account,
           std::function<bool(storage::AccountStorage* storage, storage::MailChanges* changes)> work,
           std::function<void(const Stored& stored)> reply) {
  const auto run = [=] {
    Stored stored;
    storage::AccountStorage* const storage = storage::GetAccountStorage(account);
    if (!storage) LOG(ERROR) << no_account;
    // Without a storage `work` is not called, so it may rely on the pointer.
    stored.success = storage && work(storage, &stored.changes);
    return stored;
  };
  // If the job can't be posted, the reply runs right here. The caller's callback may thus come
  // before Save, Clean or Switch returns. `reply` is passed as a copy above, as it is still needed
  // for this.
  if (!shared::PostTaskForResult(shared::QX_DB, run, reply)) reply({});
}

// Bodies and attachments are records of their account's kind. Another kind takes over what all have in common.
template <class Record>
void Convert(std::vector<std::shared_ptr<Record>>* records, std::shared_ptr<Record> (*make)(entity::AccountKind),
             entity::AccountKind kind) {
  for (std::shared_ptr<Record>& record : *records) {
    const std::shared_ptr<Record> converted = make(kind);
    const Record &source = *record, &target = *converted;
    // A record that already has the right type stays as it is, with all its fields.
    if (typeid(source) == typeid(target)) continue;
    *converted = source;
    // Must follow the assignment: `source` refers to the old record, which may die when its
    // pointer is replaced.
    record = converted;
  }
}

}  // namespace

// The mail must not be null; it is copied at once.
WriteMailSaveFlow::WriteMailSaveFlow(bool automatic, const entity::MailPtr& mail,
                                     const storage::WrittenMailLinks& links)
    : automatic_(automatic), mail_(Copy(*mail)), links_(links) {}

void WriteMailSaveFlow::Save(WriteMailCallback callback) {
  LOG(INFO) << "Save draft start local_id " << Describe(*mail_, links_) << " auto " << automatic_;
  Store(
      mail_->meta->account_id, "Save draft can't find account.",
      [automatic = automatic_, mail = mail_, links = links_](storage::AccountStorage* storage,
                                                             storage::MailChanges* changes) {
        const bool saved = storage::SaveDraft(storage, automatic, mail, links, changes);
        LOG(INFO) << "Save draft finish local_id " << Describe(*mail, links) << " success " << saved;
        return saved;
      },
      [automatic = automatic_, mail = mail_, callback = std::move(callback)](const Stored& stored) {
        if (stored.success) {
          const entity::AccountKey account{mail->meta->account_id, mail->meta->account_kind};
          PublishMailChanges(account.id, stored.changes);
          // Uses the LocalId as it is after saving. Automatic savings neither enter the checker
          // nor make folders, even if the mail has a time set.
          if (!automatic && mail->meta->IsScheduleDelivery()) {
            ScheduleMailChecker::GetInstance()->Add(account.id, mail->meta->LocalId, mail->meta->OrigDate);
          }
          if (!automatic && storage::IsLocalDraftMailbox(account, mail->meta->Mailbox)) {
            MakeMissingFolders(account.id);  // makes the folder, and files what waits for it
          }
        }
        // Null tells the caller that nothing was saved.
        if (callback) callback(stored.success ? mail : nullptr);
      });
}

WriteMailOutboxFlow::WriteMailOutboxFlow(const entity::MailPtr& mail, const storage::WrittenMailLinks& links)
    : mail_(Copy(*mail)), links_(links) {}

// Sends nothing by itself. The mail in the callback carries the key under which it was stored, and
// that is the one to send.
void WriteMailOutboxFlow::Save(WriteMailCallback callback) {
  LOG(INFO) << "Save to outbox start local_id " << Describe(*mail_, links_);
  Store(
      mail_->meta->account_id, "Save to outbox can't find account.",
      [mail = mail_, links = links_](storage::AccountStorage* storage, storage::MailChanges* changes) {
        const bool saved = storage::SaveToOutbox(storage, mail, links, changes);
        LOG(INFO) << "Save to outbox finish local_id " << Describe(*mail, links) << " success " << saved;
        return saved;
      },
      [mail = mail_, callback = std::move(callback)](const Stored& stored) {
        if (stored.success) {
          PublishMailChanges(mail->meta->account_id, stored.changes);
          // The status names the mail by its key, so it follows the changes that announce the row.
          NotifySendStatus({{mail->meta->key(), entity::kBeingSent}});
        }
        if (callback) callback(stored.success ? mail : nullptr);
      });
}

void WriteMailCleanFlow::Clean(int64_t mail, std::function<void()> callback) {
  LOG(INFO) << "Write mail clean id " << mail;
  // An id of 0 stands for a mail that was never stored; the callback then runs before Clean
  // returns.
  if (mail == 0) {
    if (callback) callback();
    return;
  }
  Store(
      account_, "Write mail clean can't find account.",
      [mail](storage::AccountStorage* storage, storage::MailChanges* changes) {
        const bool cleaned =
            storage->ExecuteInTransaction([&] { return storage::DeleteStoredMail(storage, mail, changes); });
        LOG(INFO) << "Write mail clean id " << mail << " success " << cleaned;
        return cleaned;
      },
      [account = account_, callback = std::move(callback)](const Stored& stored) {
        if (stored.success) PublishMailChanges(account, stored.changes);
        // Runs after a failure as well and does not tell of it; only the log does.
        if (callback) callback();
      });
}

WriteMailSwitchAccountFlow::WriteMailSwitchAccountFlow(const entity::MailPtr& mail, int64_t auto_draft)
    : mail_(Copy(*mail)), auto_draft_(auto_draft) {}

void WriteMailSwitchAccountFlow::Switch(const entity::AccountKey& from, const entity::AccountKey& to,
                                        WriteMailCallback callback) {
  LOG(INFO) << "Switch account from " << LogAccountKey(from) << " to " << LogAccountKey(to) << " start mail local_id "
            << mail_->meta->LocalId << " auto_id " << auto_draft_;
  // The mail is rewritten before anything is stored, so it belongs to the new account even if the
  // storing fails.
  entity::MailMeta& meta = *mail_->meta;
  meta.account_id = to.id;
  meta.account_kind = to.kind;
  // Row ids count within one account's database. Keeping the old one could hit an unrelated row in
  // the new one.
  meta.LocalId = 0;
  meta.RemoteId = entity::kToBeUploaded;
  meta.RoravReferenceInfo = nullptr;  // names a mail of the old account
  Convert(&mail_->contents, entity::CreateMailContentForAccountType, to.kind);
  Convert(&mail_->attachments, entity::CreateMailAttachmentForAccountType, to.kind);
  // These are not converted, but their row ids are just as foreign to the new account.
  for (const entity::MailAttachmentPtr& attachment : mail_->huge_attachments) attachment->LocalId = 0;
  Store(
      to.id, "Switch account can't find account.",
      [mail = mail_, old_id = from.id, auto_draft = auto_draft_](storage::AccountStorage* storage,
                                                                 storage::MailChanges* changes) {
        storage::AccountStorage* const old = storage::GetAccountStorage(old_id);
        if (!old) LOG(ERROR) << "Switch account can't find old account.";
        // The first one may have sent it to some of the recipients, until its provider had enough.
        if (old && old != storage)
          old->property_provider()->CopyReachedTo(storage->property_provider(), mail->meta->MessageId);
        // With no draft to move, the job ends here as a success and the mail keeps id 0. The
        // recipients already reached have been copied by then, as they matter in both cases.
        if (auto_draft == 0) return true;
        // If this fails, the old account's draft is left alone, so the text is not lost.
        if (!storage::SaveDraft(storage, true, mail, {}, changes)) return false;
        // Only now: the other account has a database of its own.
        if (old) storage::DeleteAutoDraft(old, auto_draft);
        return true;
      },
      [=, mail = mail_, callback = std::move(callback)](const Stored& stored) {
        LOG(INFO) << "Switch account from " << LogAccountKey(from) << " to " << LogAccountKey(to)
                  << " finish mail local_id " << mail->meta->LocalId << " success " << stored.success;
        if (stored.success) {
          PublishMailChanges(to.id, stored.changes);
        } else {
          mail->meta->LocalId = 0;  // the next saving stores it there, and drops the old one
        }
        // Unlike in the other flows, the mail comes back after a failure, too. Its id 0 alone does
        // not prove one, since a mail without a draft has it as well.
        if (callback) callback(mail);
      });
}

}  // namespace qx
