/*
 * Stores a mail with its bodies, attachments and files in one transaction, and looks through its
 * bodies for what the record should say about them. SaveMail examines the record first and then
 * gives it to a MailSaver, which writes the row before the rest, because bodies and attachments
 * carry its id. Files are taken over while the transaction runs, but a rollback does not reach
 * them, so the saver keeps its own list to undo them. SaveAttachmentsOfMail can also work on a
 * mail that is stored already, and then writes just its findings.
 */
#include "storage/mail/save_mail.h"

#include "entity/mail_summary.h"
#include "entity/part_kinds.h"
#include "platform/base/log.h"
#include "platform/files/files.h"
#include "storage/account/vfs.h"
#include "storage/mail/account_storage.h"
#include "storage/mail/attachment_files.h"
#include "storage/mail/attachment_provider.h"
#include "storage/mail/local_mailboxes.h"
#include "storage/mail/mail_content_provider.h"
#include "storage/mail/mail_meta_provider.h"
#include "storage/mail/mailbox_provider.h"

namespace storage {
namespace {

using Attachments = std::vector<entity::MailAttachmentPtr>;

// A content without OrigBody was not loaded, so there is no text to examine in it.
bool HasBody(const entity::Mail& mail) {
  return std::ranges::any_of(mail.contents, [](const auto& content) { return content->OrigBody != nullptr; });
}

// Its files must be complete: the user believes them to be in the mail. What is saved while he writes is rather without
// one than not saved at all.
bool IsToBeSent(AccountStorage* storage, const std::string& mailbox_id) {
  // A mailbox that cannot be read counts as not to be sent, unless its id is that of the outbox.
  entity::Mailbox mailbox;
  return IsOutboxMailbox(storage->account(), mailbox_id) ||
         (storage->mailbox_provider()->GetMailbox(mailbox_id, &mailbox) && mailbox.Type == entity::kDrafts);
}

// One SaveMail. After a failure the record is as it was.
class MailSaver {
 public:
  // Whether the mail is new is settled here, because inserting the row gives it an id and the
  // later steps could no longer tell.
  MailSaver(AccountStorage* storage, entity::Mail* mail)
      : storage_(storage), mail_(mail), is_new_(mail->meta->LocalId == 0) {}

  bool Save() {
    for (int64_t* id : GetIds()) {
      if (is_new_) *id = 0;  // a copy takes nothing away from the mail that it was made of
      // Ids that are kept stay off this list, so Undo clears only those that this save was to
      // assign.
      if (*id == 0) new_ids_.push_back(id);
    }
    if (storage_->ExecuteInTransaction([this] { return SaveAll(); })) return true;
    Undo();
    return false;
  }

 private:
  std::vector<int64_t*> GetIds() const {
    std::vector<int64_t*> ids = {&mail_->meta->LocalId};
    for (const entity::MailContentPtr& content : mail_->contents) ids.push_back(&content->LocalId);
    for (const Attachments* attachments : {&mail_->attachments, &mail_->huge_attachments}) {
      for (const entity::MailAttachmentPtr& attachment : *attachments) ids.push_back(&attachment->LocalId);
    }
    return ids;
  }

  // The next mail may get the same ids, and with them the places of the files.
  void Undo() {
    for (const TakenFile& taken : taken_files_) {
      // Only received files were moved; the others were copied and their source is still in place.
      // The move needs the new LocalPath, so it comes before the old one is put back.
      if (taken.received) platform::MovePath(taken.attachment->LocalPath, taken.attachment->download_path);
      taken.attachment->LocalPath = taken.old_path;
    }
    for (int64_t* id : new_ids_) *id = 0;
  }

  bool SaveAll() {
    // The order matters: the row gives the id that the others refer to, and old attachments are
    // deleted when the new ones have their ids. The first failure ends the chain and with it the
    // transaction.
    return storage_->mailmeta_provider()->InsertMailMetas({mail_->meta}) && SaveContents() &&
           SaveAttachments(mail_->attachments) && SaveAttachments(mail_->huge_attachments) && DeleteOldAttachments();
  }

  bool SaveContents() {
    std::vector<entity::MailContentPtr> changed;
    for (const entity::MailContentPtr& content : mail_->contents) {
      content->MailId = mail_->meta->LocalId;
      if (content->LocalId == 0 || content->OrigBody) changed.push_back(content);  // else it was not loaded
    }
    if (!storage_->content_provider()->Insert(changed)) return false;
    if (is_new_ || mail_->contents.empty()) return true;
    std::set<int64_t> kept;
    // Collected after the insert, so that new ids are among them. If 5 and 6 are stored and the
    // record has 5, not loaded, and a new body that becomes 7, then 7 is written, 5 stays
    // untouched and 6 is deleted.
    for (const entity::MailContentPtr& content : mail_->contents) kept.insert(content->LocalId);
    return storage_->content_provider()->DeleteOthers(mail_->meta->LocalId, kept);
  }

  bool SaveAttachments(const Attachments& attachments) {
    for (const entity::MailAttachmentPtr& attachment : attachments) {
      attachment->MailId = mail_->meta->LocalId;
      const bool is_new = attachment->LocalId == 0;
      // The row comes before the file, since the place of the file depends on the attachment's id.
      if (is_new && !storage_->attachment_provider()->InsertAttachments({attachment})) return false;
      const std::string old_path = attachment->LocalPath;
      if (!TakeOverItsFile(attachment.get())) return false;
      // A stored attachment is updated in any case. A new one was just written whole, so it needs
      // a second write only if taking over its file changed the path.
      if ((!is_new || attachment->LocalPath != old_path) &&
          !storage_->attachment_provider()->UpdateAttachment(*attachment)) {
        return false;
      }
    }
    return true;
  }

  bool TakeOverItsFile(entity::MailAttachment* attachment) {
    const bool received = platform::PathExists(attachment->download_path);  // else it was stored before, or is lost
    const std::string path = received ? attachment->download_path : attachment->LocalPath;
    // With both paths empty there was no file to begin with, which is not the same as a missing
    // one.
    if (attachment->IsHuge() || (path.empty() && attachment->download_path.empty())) return true;
    // Any other file may go: also that of the mail which this one answers.
    if (!received && path == storage_->vfs()->PathOf(attachment->LocalId)) return true;
    // Read before the take-over, which changes LocalPath; Undo needs the old value.
    const std::string old_path = attachment->LocalPath;
    if (TakeOverFile(storage_, path, received ? FileTransfer::kMove : FileTransfer::kCopy, attachment)) {
      taken_files_.push_back({attachment, old_path, received});
      return true;
    }
    LOG(ERROR) << "SaveMail: the file of attachment " << attachment->LocalId << " is missing";
    // For a mail to be sent this makes the whole save fail. Otherwise the attachment stays in the
    // mail with no path and nothing transferred, and the caller writes that to its row.
    if (IsToBeSent(storage_, mail_->meta->Mailbox)) return false;
    attachment->LocalPath.clear();
    attachment->TransferredSize = 0;
    return true;
  }

  bool DeleteOldAttachments() {
    if (is_new_ || mail_->contents.empty()) return true;
    std::set<int64_t> kept;
    for (const Attachments* attachments : {&mail_->attachments, &mail_->huge_attachments}) {
      for (const entity::MailAttachmentPtr& attachment : *attachments) kept.insert(attachment->LocalId);
    }
    std::vector<int64_t> deleted;
    if (!storage_->attachment_provider()->DeleteOthers(mail_->meta->LocalId, kept, &deleted)) return false;
    DeleteFilesLater(storage_->account().id, std::move(deleted));
    return true;
  }

  AccountStorage* const storage_;
  entity::Mail* const mail_;
  const bool is_new_;
  std::vector<int64_t*> new_ids_;
  struct TakenFile {
    entity::MailAttachment* attachment;
    std::string old_path;
    bool received;
  };
  std::vector<TakenFile> taken_files_;
};

void Examine(const std::shared_ptr<entity::Mail>& mail) {
  // Without a storage the findings go into the record alone; the save that follows writes them.
  SaveAttachmentsOfMail(nullptr, mail);
  if (!mail->meta->Summary && HasBody(*mail)) shared::BuildMailSummary(mail);
}

}  // namespace

bool SaveMail(const std::shared_ptr<entity::Mail>& mail) {
  AccountStorage* storage = GetAccountStorage(mail->meta->account_id);
  return storage && SaveMail(storage, mail);
}

void PackTexts(entity::Mail* mail) {
  for (const entity::MailContentPtr& content : mail->contents) {
    if (content->ContentType != entity::kCalendarBody) content->CompressBody(nullptr);
  }
}

void PrepareMail(const std::shared_ptr<entity::Mail>& mail) {
  Examine(mail);
  PackTexts(mail.get());
}

bool SaveMail(AccountStorage* storage, const std::shared_ptr<entity::Mail>& mail) {
  Examine(mail);
  // Read before saving, since afterwards a new mail has an id, too. 0 means that no stored text is
  // replaced.
  const int64_t replaced = mail->contents.empty() ? 0 : mail->meta->LocalId;
  if (!MailSaver(storage, mail.get()).Save()) return false;
  if (replaced != 0) storage->vfs()->DeleteMessage(replaced);  // it has another text
  return true;
}

bool SaveAttachmentsOfMail(AccountStorage* storage, const std::shared_ptr<entity::Mail>& mail,
                           const entity::Mail* examined) {
  if (mail->meta->HugeAttachmentChecked || !HasBody(*mail)) return true;
  std::vector<int32_t> old_types;
  // The examination may change these types. They are compared by position afterwards, so it must
  // leave the attachments in their order and number.
  for (const entity::MailAttachmentPtr& attachment : mail->attachments) old_types.push_back(attachment->AttachmentType);
  examined ? shared::TakeFindings(*examined, mail.get()) : shared::ExamineMailBodies(mail.get());
  const int64_t mail_id = mail->meta->LocalId;
  if (!storage || mail_id == 0) return true;
  Attachments found;
  // Those with an id have their row already and would be stored twice.
  std::ranges::copy_if(mail->huge_attachments, std::back_inserter(found),
                       [](const entity::MailAttachmentPtr& attachment) { return attachment->LocalId == 0; });
  return storage->ExecuteInTransaction([&] {
    for (size_t i = 0; i < old_types.size(); ++i) {
      const entity::MailAttachment& attachment = *mail->attachments[i];
      if (attachment.LocalId != 0 && attachment.AttachmentType != old_types[i] &&
          !storage->attachment_provider()->UpdateAttachment(attachment)) {
        return false;
      }
    }
    // The mark is set in the same transaction as the findings: if one of them is not written, the
    // stored mail does not count as checked.
    return storage->attachment_provider()->InsertHugeAttachments(found) &&
           storage->mailmeta_provider()->UpdateHasAttachments(mail_id, mail->meta->HasAttachments) &&
           storage->mailmeta_provider()->SetHugeAttachmentChecked(mail_id, true);
  });
}

entity::MailPtr SaveExternalMail(int64_t account_id, const std::shared_ptr<entity::Mail>& mail) {
  AccountStorage* storage = GetAccountStorage(account_id);
  if (!storage) return nullptr;
  mail->meta->Mailbox = GetLocalTempMailboxId(storage->account());
  mail->meta->RemoteId = entity::kToBeUploaded;
  mail->meta->Unread = false;
  // The storage is that of the account_id passed in, whatever account the record names. The caller
  // gets his own record back, now with its ids.
  return SaveMail(storage, mail) ? mail : nullptr;
}

}  // namespace storage
