/*
 * Stores a mail that is being written, as a draft or in the outbox, and clears away the versions
 * it replaces. SaveDraft and SaveToOutbox open a transaction through Run and build an
 * OutgoingMailSaver in it. That looks up the earlier versions, settles RemoteId and Message-ID,
 * calls Write, and then updates links, schedule and upload queue by the resulting local id.
 * Lookups that depend on the old record must come before Write, which overwrites its LocalId,
 * Mailbox and SentId. What was done is collected in MailChanges. The other functions find folders
 * and file, upload or delete stored mails.
 */
#include "storage/mail/outgoing_mail.h"

#include "entity/account_traits.h"
#include "entity/attachment_file.h"
#include "entity/send_state.h"
#include "platform/base/log.h"
#include "shared/address_text.h"
#include "storage/mail/account_storage.h"
#include "storage/mail/attachment_provider.h"
#include "storage/mail/load_mail.h"
#include "storage/mail/local_mailboxes.h"
#include "storage/mail/mail_meta_provider.h"
#include "storage/mail/mail_property_provider.h"
#include "storage/mail/mailbox_provider.h"
#include "storage/mail/queue_providers.h"
#include "storage/mail/save_mail.h"
#include "storage/mail/server_ids.h"
#include "storage/mail/sync_provider.h"

namespace storage {
namespace {

// Restores `changes` when the transaction fails, because `work` may have added ids of rows that no
// longer exist then. Entries from earlier calls on the same record survive.
bool Run(AccountStorage* storage, MailChanges* changes, const std::function<bool()>& work) {
  MailChanges before = *changes;
  if (storage->ExecuteInTransaction(work)) return true;
  *changes = std::move(before);
  return false;
}

// A huge attachment passes without a local file; others need a path.
bool HasFile(const entity::MailAttachmentPtr& attachment) {
  return attachment->IsHuge() || !entity::GetFilePath(*attachment).empty();
}

// Body parts and attachments are compared in order, and a part without a body equals one with an
// empty body. Attachments match by name, size and path, not by their bytes. Recipients are not
// compared.
bool HasSameContent(const entity::Mail& one, const entity::Mail& other) {
  const auto text = [](const entity::MailContentPtr& part) { return part->OrigBody ? *part->OrigBody : std::string(); };
  const auto file = [](const entity::MailAttachmentPtr& part) {
    return std::tuple(part->Name, part->Size, part->LocalPath);
  };
  return one.meta->Subject == other.meta->Subject && std::ranges::equal(one.contents, other.contents, {}, text, text) &&
         std::ranges::equal(one.attachments, other.attachments, {}, file, file) &&
         std::ranges::equal(one.huge_attachments, other.huge_attachments, {}, file, file);
}

// What saving a draft and saving to the outbox have in common. Within one transaction.
class OutgoingMailSaver {
 public:
  // The initializers depend on the order of the members: meta_ refers into mail_, and Find needs
  // storage_ and mails_ before it can set origin_.
  OutgoingMailSaver(AccountStorage* storage, std::shared_ptr<entity::Mail> mail, const WrittenMailLinks& links,
                    MailChanges* changes)
      : storage_(storage),
        mails_(storage->mailmeta_provider()),
        mail_(std::move(mail)),
        meta_(*mail_->meta),
        origin_(Find(meta_.LocalId)),
        links_(links),
        changes_(changes) {
    // A draft that was opened names itself.
    if (!IsDraft(origin_) || origin_->LocalId == links_.draft) return;
    // Fills just a link that is still 0. Example: mail 7 was opened from the drafts folder and
    // `draft` is 0, so links_.draft becomes 7. links_ is a copy, so the caller's record stays as
    // it was.
    int64_t& link = IsAutoDraft(origin_) ? links_.auto_draft : links_.draft;
    if (link == 0) link = origin_->LocalId;
  }

  bool SaveDraft(bool automatic);
  bool SaveToOutbox();

 private:
  // Also a hidden one. Null: none, or it waits to be purged.
  entity::MailMetaPtr Find(int64_t mail_id) const {
    entity::MailMetaPtr mail;
    if (mail_id == 0 || !mails_->GetMailMeta(mail_id, &mail, RowScope::kAll)) return nullptr;
    return IsLocalRecycleMailbox(storage_->account(), mail->Mailbox) ? nullptr : mail;
  }
  bool IsAutoDraft(const entity::MailMetaPtr& mail) const {
    return mail && IsLocalDraftMailbox(storage_->account(), mail->Mailbox);
  }
  // The ids come from a window that may have been open for long: its draft may have been sent or moved meanwhile.
  bool IsDraft(const entity::MailMetaPtr& mail) const {
    entity::Mailbox folder;
    return IsAutoDraft(mail) ||
           (mail && storage_->mailbox_provider()->GetMailbox(mail->Mailbox, &folder) && folder.Type == entity::kDrafts);
  }

  bool IsEditedVersion() const;
  bool TakeNewMessageId();
  bool Write(int64_t row, const std::string& mailbox);
  bool KeepOwnAttachments();
  void FindServerCopy(entity::MailAttachment* attachment);
  bool DeleteOldAutoDraft();
  bool DeleteOutboxOrigin();
  bool DeleteFailed(int64_t mail_id);
  bool Schedule();
  bool StopWaiting(const entity::MailMeta& draft);

  AccountStorage* const storage_;
  MailMetaProvider* const mails_;
  const std::shared_ptr<entity::Mail> mail_;
  entity::MailMeta& meta_;
  const entity::MailMetaPtr origin_;  // the stored mail that the window shows; null: none yet
  WrittenMailLinks links_;
  MailChanges* const changes_;
};

// An automatic save reuses the row of the earlier automatic draft, and a save by the user that of
// the saved draft. A row that has left the draft folders is not touched; a new one is made
// instead. Example where the server cannot replace drafts: draft 12 is uploaded and the user saves
// again. The mail becomes 13, earlier[13] is 12, 13 is queued for upload and 12 is removed.
bool OutgoingMailSaver::SaveDraft(bool automatic) {
  const entity::AccountKey& account = storage_->account();
  // An empty record leads to the local drafts below, both for automatic saves and for an account
  // without a drafts folder.
  const entity::Mailbox drafts = automatic ? entity::Mailbox() : FindMailboxOfType(storage_, entity::kDrafts);
  const entity::MailMetaPtr draft = Find(links_.draft);
  entity::MailMetaPtr old = automatic ? Find(links_.auto_draft) : draft;
  if (automatic ? !IsAutoDraft(old) : !IsDraft(old)) old = nullptr;
  if (!automatic && links_.draft != 0 && !old) LOG(ERROR) << "Save draft origin mail lost, create new one";

  const entity::AccountTraits& traits = entity::TraitsOf(account.kind);
  const bool is_uploaded_anew = traits.uploads_drafts && !traits.replaces_drafts;
  // This holds for automatic saves too, so that an automatic draft carries the server's reference
  // of the draft it belongs to.
  if (traits.replaces_drafts && draft && draft->RoravReferenceInfo) {
    meta_.RemoteId = draft->RemoteId;  // the server replaces its draft
    meta_.RoravReferenceInfo = draft->RoravReferenceInfo;
  } else if (traits.replaces_drafts && !automatic && old && IsValidRemoteId(old->RemoteId)) {
    meta_.RemoteId = old->RemoteId;  // the window may not have heard of it yet
  }
  if (is_uploaded_anew || meta_.RemoteId.empty()) meta_.RemoteId = entity::kToBeUploaded;
  // True when the old version counts as uploaded and cannot be overwritten there. One still marked
  // kToBeUploaded is simply written over in its own row.
  const bool has_copy = is_uploaded_anew && !automatic && old && old->RemoteId != entity::kToBeUploaded;
  // The old version is deleted at the end, and its server copy may be the last source of a file
  // that is not stored here. The check comes before anything is written.
  if (has_copy && !std::ranges::all_of(mail_->attachments, HasFile)) {
    LOG(ERROR) << "The draft is not replaced: only its old copy on the server has one of the attachments";
    return false;
  }
  // An automatic save is not uploaded, so it can keep the Message-ID it has.
  const bool needs_id = (is_uploaded_anew && !automatic) || meta_.MessageId.empty();
  if (needs_id && !TakeNewMessageId()) return false;
  if (!Write(old && !has_copy ? old->LocalId : 0, drafts.Id.empty() ? GetLocalDraftMailboxId(account) : drafts.Id)) {
    return false;
  }

  MailPropertyProvider* const properties = storage_->property_provider();
  const int64_t id = meta_.LocalId;
  if (has_copy) changes_->earlier[id] = old->LocalId;
  if (!properties->SetReference(id, links_.type, links_.ref) || !DeleteOldAutoDraft()) return false;
  if (automatic) {  // after a restart it still replaces the failed mail that is written anew
    const bool was_failed = origin_ && IsOutboxMailbox(account, origin_->Mailbox);
    return properties->SetDraftId(id, links_.draft == 0 && was_failed ? origin_->LocalId : links_.draft);
  }
  // The chain stops at the first failure, and the transaction is undone. A mail whose draft id is
  // its own counts as saved by the user, which FileKeptDrafts relies on. A draft waiting for its
  // time is not queued for upload. The old version goes last, after its successor is queued.
  return (links_.draft == 0 || links_.draft == id || properties->ReplaceDraftId(links_.draft, id)) &&
         properties->SetDraftId(id, id) && DeleteOutboxOrigin() && DeleteFailed(links_.draft) && Schedule() &&
         (drafts.Id.empty() || meta_.IsScheduleDelivery() || QueueUpload(storage_, meta_, drafts, changes_)) &&
         (!has_copy || DeleteStoredMail(storage_, old->LocalId, changes_));
}

// An open automatic draft becomes the outbox mail by reusing its row; otherwise a new row is made.
// The Message-ID is settled before Write, since IsEditedVersion needs the old LocalId and the
// stored content.
bool OutgoingMailSaver::SaveToOutbox() {
  const bool was_auto_draft = IsAutoDraft(origin_) && origin_->LocalId == links_.auto_draft;
  const entity::MailMetaPtr draft = Find(links_.draft);
  // Where drafts are not replaced, the remote id would be that of the uploaded draft, which stays
  // a mail of its own.
  if (!entity::TraitsOf(storage_->account().kind).replaces_drafts || meta_.RemoteId.empty())
    meta_.RemoteId = entity::kToBeUploaded;
  if ((meta_.MessageId.empty() || IsEditedVersion()) && !TakeNewMessageId()) return false;
  if (!Write(was_auto_draft ? origin_->LocalId : 0, GetOutboxMailboxId(storage_->account()))) return false;

  MailPropertyProvider* const properties = storage_->property_provider();
  ScheduleMailProvider* const schedule = storage_->schedule_mail_provider();
  // Zero when the linked mail is no longer a draft, for example after it was moved to another
  // folder. Then it is neither hidden nor linked.
  const int64_t id = meta_.LocalId, draft_id = IsDraft(draft) ? draft->LocalId : 0;
  if (draft_id != 0) {  // else the user could send it a second time
    if (!mails_->SetDeleted(draft_id, true) || !properties->SetDraftId(draft_id, draft_id) || !StopWaiting(*draft)) {
      return false;
    }
    changes_->removed.push_back(draft_id);
  }
  std::vector<int64_t> failed;  // earlier versions
  if (links_.draft != 0 && !properties->FindMailsByDraft(links_.draft, &failed)) return false;
  // The link itself may name a failed mail, because SaveDraft stores such an id with an automatic
  // draft. DeleteFailed passes over it if it is a real draft.
  failed.push_back(links_.draft);
  return properties->SetReference(id, links_.type, links_.ref) && properties->SetDraftId(id, draft_id) &&
         properties->SetSendState(id, entity::kBeingSent) &&
         properties->DeleteProperty(id, MailPropertyProvider::kSendError) && DeleteOldAutoDraft() &&
         DeleteOutboxOrigin() && std::ranges::all_of(failed, [this](int64_t mail) { return DeleteFailed(mail); }) &&
         (!schedule || schedule->Delete({draft_id}));  // else it would go out then, too
}

// Of a mail that may have arrived, though it counts as failed. Servers drop a second mail of the same id, and our own
// copies would be taken for one. What is only sent again keeps its id for that.
bool OutgoingMailSaver::IsEditedVersion() const {
  // Candidates are outbox mails with this Message-ID and the mail shown in the window; drafts are
  // passed over. Example: a failed mail whose subject changed from "Hi" to "Hello" gives true, the
  // same mail sent again unchanged gives false. A version that cannot be loaded does not count as
  // different.
  std::vector<int64_t> same;
  mails_->GetMailIdsByMessageId(meta_.MessageId, &same);
  return std::ranges::any_of(same, [this](int64_t id) {
    const entity::MailMetaPtr mail = Find(id);
    const bool is_version = mail && (IsOutboxMailbox(storage_->account(), mail->Mailbox) || id == meta_.LocalId);
    if (!is_version || IsDraft(mail)) return false;
    const std::shared_ptr<entity::Mail> version = LoadFullMail(storage_, id);
    return version && !HasSameContent(*version, *mail_);
  });
}

bool OutgoingMailSaver::TakeNewMessageId() {
  // The exchange returns the old id while it stores the new one, so CopyReached gets both. Without
  // an earlier id there is nothing to copy.
  const std::string earlier = std::exchange(meta_.MessageId, shared::GenerateMessageId(meta_.Froms.mail));
  return earlier.empty() || storage_->property_provider()->CopyReached(earlier, meta_.MessageId);
}

// row 0: a new one.
bool OutgoingMailSaver::Write(int64_t row, const std::string& mailbox) {
  // meta_ is part of mail_, so SaveMail stores what is set here. After it, callers take
  // meta_.LocalId as the id of the row, also when `row` was 0.
  meta_.account_id = storage_->account().id;
  meta_.account_kind = storage_->account().kind;
  meta_.LocalId = row;
  meta_.Mailbox = mailbox;
  meta_.Deleted = meta_.Unread = meta_.HugeAttachmentChecked = false;
  meta_.Summary = nullptr;  // of an earlier text
  meta_.SentId.clear();     // of an earlier sending, which may have arrived with that text
  if (meta_.RemoteId == entity::kToBeUploaded) meta_.Imported = entity::kNotImported;
  for (const entity::MailContentPtr& content : mail_->contents) content->LocalId = 0;
  // LocalId must be set by now, because KeepOwnAttachments uses it to find what the row already
  // has.
  if (!KeepOwnAttachments() || !SaveMail(storage_, mail_)) return false;
  // A copy, so that later changes to the mail do not reach the reported record.
  changes_->saved.push_back(std::make_shared<entity::MailMeta>(meta_));
  return true;
}

// Those that the row has already stay as they are, with their files. All others are new ones with a file of their own,
// whichever mail they come from.
bool OutgoingMailSaver::KeepOwnAttachments() {
  std::vector<entity::MailAttachmentPtr> stored, stored_huge;
  if (meta_.LocalId != 0 &&
      !storage_->attachment_provider()->GetAttachmentsByMailId(meta_.LocalId, &stored, &stored_huge)) {
    return false;
  }
  // Example: the row has attachments 5 and 6, and the mail carries 5, 5 and 9. The first 5 stays;
  // the second 5 and the 9 get id 0, because erase lets an id count once. For a new row the set is
  // empty, so all of them get 0.
  std::set<int64_t> own;
  for (const auto* list : {&stored, &stored_huge}) {
    for (const entity::MailAttachmentPtr& attachment : *list) own.insert(attachment->LocalId);
  }
  // Must come before the loop below, which clears ids that this lookup needs.
  for (const entity::MailAttachmentPtr& attachment : mail_->attachments) FindServerCopy(attachment.get());
  for (const auto* list : {&mail_->attachments, &mail_->huge_attachments}) {
    for (const entity::MailAttachmentPtr& attachment : *list) {
      if (own.erase(attachment->LocalId) == 0) attachment->LocalId = 0;
    }
  }
  return true;
}

// The file may have come to the server since the user began to write.
void OutgoingMailSaver::FindServerCopy(entity::MailAttachment* attachment) {
  // The cast gives null for attachments of other kinds, which are left alone. A stored record
  // without a reference changes nothing, so a known reference is not lost.
  auto* const file = dynamic_cast<entity::RoravMailAttachment*>(attachment);
  if (!file || file->LocalId == 0) return;
  const entity::MailAttachmentPtr stored = storage_->attachment_provider()->LoadAttachments(file->LocalId);
  const auto* const known = dynamic_cast<const entity::RoravMailAttachment*>(stored.get());
  if (known && known->RoravReferenceInfo) file->RoravReferenceInfo = known->RoravReferenceInfo;
}

bool OutgoingMailSaver::DeleteOldAutoDraft() {
  // Equal ids mean that Write has reused the row of the automatic draft, which now holds the saved
  // mail and must stay. A linked mail outside the local drafts is left alone too.
  if (links_.auto_draft == meta_.LocalId || !IsAutoDraft(Find(links_.auto_draft))) return true;
  changes_->removed.push_back(links_.auto_draft);
  return storage_->DeleteMail(links_.auto_draft);
}

// It was taken back from the outbox, or is sent anew. One that was sent stays.
bool OutgoingMailSaver::DeleteOutboxOrigin() {
  // A mail whose send state cannot be read is deleted as well; just kSendDone keeps it. This
  // cannot hit the row just written, since Write is given rows of drafts or 0.
  int64_t state = entity::kBeingSent;
  if (!origin_ || !IsOutboxMailbox(storage_->account(), origin_->Mailbox) ||
      (storage_->property_provider()->GetSendState(origin_->LocalId, &state) && state == entity::kSendDone)) {
    return true;
  }
  changes_->removed.push_back(origin_->LocalId);
  return storage_->DeleteMail(origin_->LocalId);
}

// Else the user could send it a second time.
bool OutgoingMailSaver::DeleteFailed(int64_t mail_id) {
  // Unlike DeleteOutboxOrigin, this keeps a mail whose send state cannot be read, and one that is
  // still being sent. The mail just written is passed over, and so is id 0, for which Find gives
  // null.
  int64_t state = entity::kBeingSent;
  const entity::MailMetaPtr mail = mail_id == meta_.LocalId ? nullptr : Find(mail_id);
  if (!mail || !IsOutboxMailbox(storage_->account(), mail->Mailbox) ||
      !storage_->property_provider()->GetSendState(mail_id, &state) || state != entity::kSendFailed) {
    return true;
  }
  changes_->removed.push_back(mail_id);
  return storage_->DeleteMail(mail_id);
}

bool OutgoingMailSaver::Schedule() {
  ScheduleMailProvider* const schedule = storage_->schedule_mail_provider();
  if (!schedule) return true;  // the server keeps it
  // Both entries go first. If draft 12 was waiting and is now saved as 13, the entry of 12 would
  // otherwise remain. When the mail has no delivery time any more, none is set again.
  return schedule->Delete({meta_.LocalId, links_.draft}) &&
         (!meta_.IsScheduleDelivery() || schedule->Set(meta_.LocalId, meta_.OrigDate));
}

// Its time has come. When it cannot be sent the draft is there again, and nothing will send that.
bool OutgoingMailSaver::StopWaiting(const entity::MailMeta& draft) {
  if (!draft.IsScheduleDelivery()) return true;
  // `draft` was read before SetDeleted hid the row, so Deleted is set again here. Otherwise this
  // update would write the old value back and show the draft.
  entity::MailMeta stopped = draft;
  stopped.SetScheduleDelivery(false);
  stopped.Deleted = true;
  return mails_->UpdateMailMeta(stopped);
}

}  // namespace

// The result of ReadMailboxes is not looked at: an empty list ends in the default record, which
// callers recognise by its empty Id.
entity::Mailbox FindMailboxOfType(AccountStorage* storage, int32_t type) {
  entity::Mailboxes mailboxes;
  storage->mailbox_provider()->ReadMailboxes(&mailboxes);
  const auto found = std::ranges::find(mailboxes, type, &entity::Mailbox::Type);
  return found == mailboxes.end() ? entity::Mailbox() : *found;
}

bool QueueUpload(AccountStorage* storage, const entity::MailMeta& mail, const entity::Mailbox& folder,
                 MailChanges* changes) {
  // Also true when nothing needs to be queued, so callers can chain it without asking about the
  // account or the folder first.
  const entity::AccountKind kind = storage->account().kind;
  if (!entity::TraitsOf(kind).uploads_drafts ||
      (folder.SyncState != entity::kMadeHere && folder.SyncState != entity::kOnServer))
    return true;
  entity::SyncInfo upload{.account_id = storage->account().id,
                          .account_kind = kind,
                          .MailId = mail.LocalId,
                          .RemoteId = mail.RemoteId,
                          .Mailbox = mail.Mailbox,
                          .Type = entity::kSaveDraft};
  if (!storage->sync_provider()->Insert(&upload)) return false;
  changes->queued.push_back(upload);
  return true;
}

bool SaveDraft(AccountStorage* storage, bool automatic, const std::shared_ptr<entity::Mail>& mail,
               const WrittenMailLinks& links, MailChanges* changes) {
  // The saver is built inside the work, so that the lookups in its constructor belong to the same
  // transaction as the writes.
  return Run(storage, changes, [&] { return OutgoingMailSaver(storage, mail, links, changes).SaveDraft(automatic); });
}

bool SaveToOutbox(AccountStorage* storage, const std::shared_ptr<entity::Mail>& mail, const WrittenMailLinks& links,
                  MailChanges* changes) {
  return Run(storage, changes, [&] { return OutgoingMailSaver(storage, mail, links, changes).SaveToOutbox(); });
}

// False when there is no drafts folder yet, or when one mail fails, and then none is moved.
// Example: mail 4 with draft id 4 was saved by the user and moves; mail 5 with draft id 4 is an
// automatic draft and stays.
bool FileKeptDrafts(AccountStorage* storage, MailChanges* changes) {
  const entity::Mailbox drafts = FindMailboxOfType(storage, entity::kDrafts);
  std::vector<int64_t> kept;
  MailMetaProvider* const mails = storage->mailmeta_provider();
  if (drafts.Id.empty() || !mails->GetMailIdsOfMailbox(GetLocalDraftMailboxId(storage->account()), &kept)) return false;
  return Run(storage, changes, [&] {
    return std::ranges::all_of(kept, [&](int64_t id) {
      // One that the user saved is its own draft.
      int64_t draft_id = 0;
      if (!storage->property_provider()->GetDraftId(id, &draft_id) || draft_id != id) return true;
      entity::MailMetaPtr stored;
      if (!mails->GetMailMeta(id, &stored)) return false;
      const auto mail = std::make_shared<entity::MailMeta>(*stored);
      mail->Mailbox = drafts.Id;
      changes->saved.push_back(mail);
      // As in SaveDraft, a draft waiting for its time is stored in the folder but not uploaded.
      return mails->UpdateMailMeta(*mail) &&
             (mail->IsScheduleDelivery() || QueueUpload(storage, *mail, drafts, changes));
    });
  });
}

// True also when there is nothing to delete: id 0, a mail that is not found, or one in another
// folder. It reports no changes.
bool DeleteAutoDraft(AccountStorage* storage, int64_t mail_id) {
  entity::MailMetaPtr mail;
  return mail_id == 0 || !storage->mailmeta_provider()->GetMailMeta(mail_id, &mail, RowScope::kAll) ||
         !IsLocalDraftMailbox(storage->account(), mail->Mailbox) || storage->DeleteMail(mail_id);
}

// Opens no transaction itself; SaveDraft runs it inside its own. A mail that is not found counts
// as success and is not reported as removed.
bool DeleteStoredMail(AccountStorage* storage, int64_t mail_id, MailChanges* changes) {
  entity::MailMetaPtr mail;
  if (!storage->mailmeta_provider()->GetMailMeta(mail_id, &mail, RowScope::kAll)) return true;
  // Filled in while the row still exists, since RemoteId and Mailbox come from it.
  entity::SyncInfo deletion{.account_id = storage->account().id,
                            .account_kind = storage->account().kind,
                            .MailId = mail_id,
                            .RemoteId = mail->RemoteId,
                            .Mailbox = mail->Mailbox,
                            .Type = entity::kDeleteMail};
  // One that may have come to the server all the same is needed to find it there.
  const bool is_known = IsReplayable(deletion) || storage->property_provider()->HasUploadBegun(mail_id);
  // If the server cannot know the mail, or the account does not learn changes, deleting the row is
  // enough. Otherwise the deletion goes through ApplyAndQueue, and a LocalId other than 0 marks a
  // queued one to report.
  if (!entity::TraitsOf(storage->account().kind).learns_changes || !is_known) {
    if (!storage->DeleteMail(mail_id)) return false;
  } else {
    entity::Mailboxes mailboxes;
    storage->mailbox_provider()->ReadMailboxes(&mailboxes);
    if (!storage->sync_provider()->ApplyAndQueue(mailboxes, &deletion)) return false;
    if (deletion.LocalId != 0) changes->queued.push_back(deletion);
  }
  changes->removed.push_back(mail_id);
  return true;
}

}  // namespace storage
