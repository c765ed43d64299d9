/*
 * Sends mails and saves drafts through rorav::Core. Both flows choose between two routes: a mail
 * with files and no calendar content is composed on the server by an UploadAttachFlowRorav and
 * then described field by field, while any other is written as a MIME message and handed over
 * whole. Sending ends in DidSend, which sorts errors by whether the mail may have gone out all the
 * same. Saving first loads the draft and looks for copies left by an earlier upload, and at the
 * end moves the draft and its unsent mails to the new server version in one transaction. Work hops
 * between the database, file and calling threads, so each step starts the next from its callback.
 */
#include "engine/webmail/write_flows_rorav.h"

#include <algorithm>
#include <cstdlib>
#include <functional>
#include <map>

#include "engine/frame/flow_scheduler.h"
#include "engine/listing/mail_list_service.h"
#include "engine/server_ids/mail_changes.h"
#include "engine/webmail/message_rorav.h"
#include "entity/part_kinds.h"
#include "model/cache/accounts.h"
#include "model/lookup/mail_cache_util.h"
#include "model/lookup/mailbox_cache_util.h"
#include "platform/base/time.h"
#include "protocol/base/error_meaning.h"
#include "protocol/rorav/core.h"
#include "shared/thread_manager.h"
#include "storage/app/main_storage.h"
#include "storage/mail/account_storage.h"
#include "storage/mail/attachment_provider.h"
#include "storage/mail/load_mail.h"
#include "storage/mail/local_mailboxes.h"
#include "storage/mail/mail_meta_provider.h"
#include "storage/mail/mail_property_provider.h"
#include "storage/mail/sent_mail.h"
#include "storage/mail/server_ids.h"
#include "storage/mail/sync_provider.h"

namespace qx {
namespace {

std::shared_ptr<mail::MessageSource> WriteMessage(const entity::Mail& mail) {
  mail::ErrorCode error{};
  return mail::MessageSource::FromMail(mail, {}, mail::ErrorCode::Parse, &error);  // null: a file cannot be read
}

bool IsComposedThere(const entity::Mail& mail) {
  // Huge attachments are a list of their own and do not count, so a mail that has only those goes
  // as MIME. So does a draft whose files were all lost, since LoadDraft takes these out before the
  // route is chosen.
  return !mail.attachments.empty() && !mail.GetCalendarContent();
}

std::vector<std::string> GetAddresses(const entity::AddressList& list) {
  std::vector<std::string> addresses;
  for (const entity::MailAddress& address : list) addresses.push_back(address.mail);
  return addresses;
}

// The identity of another account of the user's, through which the server sends; 0: the account itself.
int32_t FindSenderId(const entity::MailMeta& mail) {
  const cache::AccountConfigPtr config = cache::GetAccountConfig(mail.account_id);
  if (!config || !config->WebMailSettings) return 0;
  int32_t id = 0;
  // The address must match exactly. The loop runs on after a match, so of two entries with the
  // same address the later one counts.
  for (const entity::SenderEntry& sender : config->WebMailSettings->senders) {
    if (sender.address.mail == mail.Froms.mail) id = sender.id;
  }
  return id;
}

// One that came just now, after the mail was written into the outbox.
bool IsCopyOf(const entity::MailMeta& copy, const entity::MailMeta& mail) {
  constexpr int64_t kLongestMs = 600'000;  // since the sending began, with the difference of the clocks
  // A scheduled mail is compared by its planned date, any other by the present time. A copy dated
  // nine minutes ago differs by 540,000 ms and passes; at ten minutes it no longer does.
  const int64_t date = mail.IsScheduleDelivery() ? mail.OrigDate : platform::NowMs();
  // The local id keeps out copies that were stored before this mail, such as those of an earlier
  // one with the same subject and recipients. The To addresses are compared without names, but in
  // order.
  return copy.LocalId > mail.LocalId && storage::IsValidRemoteId(copy.RemoteId) && copy.Subject == mail.Subject &&
         GetAddresses(copy.Tos) == GetAddresses(mail.Tos) && copy.IsScheduleDelivery() == mail.IsScheduleDelivery() &&
         std::abs(copy.OrigDate - date) < kLongestMs;
}

std::vector<std::string> FormatAddresses(const entity::AddressList& list) {
  std::vector<std::string> addresses;
  for (const entity::MailAddress& address : list) addresses.push_back(address.Format());
  return addresses;
}

// What earlier uploads of the draft have left. Within a transaction.
bool DeleteCopies(storage::AccountStorage* storage, int64_t draft, const std::vector<int64_t>& copies,
                  storage::MailChanges* changes) {
  // The && chain stops at the first failure, and the callers hand that false to their transaction.
  // Without copies only the property is removed.
  return storage->property_provider()->DeleteProperty(draft, storage::MailPropertyProvider::kUpload) &&
         std::ranges::all_of(copies, [&](int64_t copy) { return storage::DeleteStoredMail(storage, copy, changes); });
}

// The draft is hidden while it is sent. When that fails it is there again, and its server has an earlier version.
bool NoteHiddenDraft(storage::AccountStorage* storage, int64_t draft) {
  entity::MailMetaPtr mail;
  // RowScope::kAll is needed to get rows that are marked deleted. A mail that is not found, not
  // hidden, in the local recycle mailbox or without a valid server id needs no note, and the
  // function then returns true; false means only that the write failed.
  const bool is_hidden = storage->mailmeta_provider()->GetMailMeta(draft, &mail, storage::RowScope::kAll) &&
                         mail->Deleted && !storage::IsLocalRecycleMailbox(storage->account(), mail->Mailbox) &&
                         storage::IsValidRemoteId(mail->RemoteId);
  // With this mark the next LoadDraft reports that a copy may be there, so Drafts is listed before
  // the draft is uploaded again.
  return !is_hidden || storage->property_provider()->SetUploadBegun(draft, "[]");
}

// In the queue of changes it outlives a lost answer, and no listing brings the version back meanwhile. It names no mail
// here: the draft lives on with another id.
bool QueueDeletion(storage::AccountStorage* storage, const std::string& version) {
  entity::SyncInfo deletion{.account_id = storage->account().id,
                            .account_kind = storage->account().kind,
                            .RemoteId = version,
                            .Mailbox = storage::FindMailboxOfType(storage, entity::kDrafts).Id,
                            .Type = entity::kDeleteMail};
  // A version that never got a valid server id has nothing to delete there. That counts as
  // success, so the transaction in Store goes on.
  return !storage::IsValidRemoteId(version) || storage->sync_provider()->Insert(&deletion);
}

// Part of the draft's new version that is this file; 0: unknown.
using MoveFile = std::function<int64_t(const entity::RoravMailAttachment& file)>;

bool MoveFiles(storage::AccountStorage* storage, int64_t mail, const std::string& draft, const MoveFile& find_part) {
  std::vector<entity::MailAttachmentPtr> files, huge;
  // Huge attachments are fetched because the call returns both lists, but only the ordinary files
  // are moved.
  if (!storage->attachment_provider()->GetAttachmentsByMailId(mail, &files, &huge)) return false;
  return std::ranges::all_of(files, [&](const entity::MailAttachmentPtr& attachment) {
    auto* const file = dynamic_cast<entity::RoravMailAttachment*>(attachment.get());
    // Has to come before the reference is replaced below: the functions that Store passes in read
    // the old one. A file of another type, or with an unknown part, keeps the reference it has and
    // is no failure.
    const int64_t part = file ? find_part(*file) : 0;
    if (part == 0) return true;
    // A fresh object, not a change to the old one, which may be shared.
    const auto place = std::make_shared<entity::RoravAttachmentReferenceInfo>();
    place->MailId = draft;
    place->RemoteOffset = part;
    file->RoravReferenceInfo = place;
    return storage->attachment_provider()->UpdateAttachment(*file);
  });
}

// All but its files, which the composition has already.
rorav::ComposeData DescribeMail(const entity::Mail& mail, const std::string& composition) {
  const entity::MailMeta& meta = *mail.meta;
  rorav::ComposeData data;
  data.id = composition;
  data.account = meta.Froms.Format();
  data.to = FormatAddresses(meta.Tos);
  data.cc = FormatAddresses(meta.Ccs);
  data.bcc = FormatAddresses(meta.Bccs);
  data.subject = meta.Subject;
  const entity::MailContentPtr html = mail.FindContent(entity::kHtmlBody);
  // HTML is preferred, then the first content of any kind. A mail without contents ends with null
  // here, which gives an empty text below.
  const entity::MailContentPtr text = html || mail.contents.empty() ? html : mail.contents.front();
  data.content = text && text->OrigBody ? *text->OrigBody : "";
  data.is_html = html != nullptr;
  data.save_sent_copy = true;
  data.show_one_recipient = meta.ShowOneRcpt;
  data.request_read_receipt = !meta.DispositionNotifycationTos.empty();
  meta.GetAts(&data.mentioned.emplace());  // none: an earlier version may have had some
  if (!mail.huge_attachments.empty()) data.flag_link_attached = true;
  data.not_returned = {"content", "headers", "attachments"};
  return data;
}

}  // namespace

// Fail calls this again for the second try, so everything starts anew: the progress, and the
// loading or writing of the mail.
void SendMailFlowRorav::Run() {
  Progress(0);
  if (FinishOffline()) return;
  // For a composition the mail is loaded afresh from the database, because the uploader needs one
  // of its own whose text it may change; mail_ stays as it was. The MIME route works on mail_
  // itself.
  const bool posted =
      IsComposedThere(*mail_)
          ? shared::PostTaskForResult(
                shared::QX_DB,
                [key = mail_->meta->key()] { return storage::LoadFullMail(key.account_id, key.mail_id); },
                weak_.Bind([this](const std::shared_ptr<entity::Mail>& mail) { DidLoadMail(mail); }))
          : shared::PostTaskForResult(
                shared::QX_FILE, [mail = mail_] { return WriteMessage(*mail); },
                weak_.Bind([this](const MessagePtr& message) { DidWriteMessage(message); }));
  if (!posted) Finish(MakeNoAccountError("qx::SendMailFlowRorav"));
}

// Its draft may have come to the server while it waited, and with it the files.
void SendMailFlowRorav::DidLoadMail(const std::shared_ptr<entity::Mail>& mail) {
  if (!mail) return Finish(shared::MakeDatabaseError(0, "DB", "Get mailmeta failure."));
  // From here on uploader_ also serves as the sign, read in DidSend, that the mail was composed on
  // the server.
  uploader_ = std::make_unique<UploadAttachFlowRorav>(mail);
  // The callbacks hold a plain this: the flow owns the uploader, and a deleted uploader calls
  // nobody. An error here goes straight to Fail, since the mail has not been delivered yet.
  uploader_->Start(
      [this](int64_t uploaded, int64_t total) {
        constexpr int64_t kBefore = 10, kUploading = 80;
        // Uploading fills the range from 10 to 90: 3 of 6 bytes give 10 + 3 * 80 / 6 = 50. The
        // product comes first because the division is of integers. With a total of 0 the value is
        // 90 at once.
        Progress(kBefore + (total > 0 ? uploaded * kUploading / total : kUploading));
      },
      [this](const shared::ErrorPtr& error, const std::string& composition) {
        error ? Fail(error) : Deliver(composition);
      });
}

void SendMailFlowRorav::Deliver(const std::string& composition) {
  const entity::MailMeta& meta = *mail_->meta;
  // Described from the uploader's mail and not from mail_, because only its text links the
  // pictures to the copies in the composition.
  rorav::ComposeData data = DescribeMail(uploader_->mail(), composition);
  data.action = rorav::ComposeAction::kDeliver;
  if (meta.IsScheduleDelivery()) {
    data.action = rorav::ComposeAction::kSchedule;
    // From milliseconds to whole seconds: 1,700,000,000,123 becomes 1,700,000,000.
    data.schedule_date = meta.OrigDate / 1000;
  }
  if (!verify_code.empty()) data.verify_code = verify_code;
  if (const int32_t sender = FindSenderId(meta); sender > 0) data.pop_web_id = sender;
  rorav::Core::GetInstance()->Compose(
      meta.account_id, data, weak_.Bind([this](const shared::ErrorPtr& error, const auto&) { DidSend(error); }));
}

void SendMailFlowRorav::DidWriteMessage(const MessagePtr& message) {
  if (!message) return Finish(shared::MakeLogicError(0, "SendMail", "Build mime failed."));
  constexpr int64_t kPrepared = 20;
  Progress(kPrepared);
  const entity::MailMeta& mail = *mail_->meta;
  rorav::ComposeWithMIMEData data;
  data.message = message;
  data.subject = mail.Subject;
  // Plain addresses here, while DescribeMail gives them in formatted form.
  data.to = GetAddresses(mail.Tos);
  data.cc = GetAddresses(mail.Ccs);
  data.bcc = GetAddresses(mail.Bccs);
  data.verify_code = verify_code;
  data.save_sent_copy = true;
  data.show_one_recipient = mail.ShowOneRcpt;
  data.pop_web_id = FindSenderId(mail);
  if (mail.IsScheduleDelivery()) {
    data.action = rorav::ComposeAction::kSchedule;
    data.schedule_date = mail.OrigDate / 1000;
  }
  rorav::Core::GetInstance()->ComposeWithMIME(
      mail.account_id, std::move(data), weak_.Bind([this](int64_t done, int64_t total) {
        // Continues from the 20 of the written message: half of the bytes give 20 + 80 / 2 = 60.
        // Without a total there is nothing to divide by, and the progress stays.
        if (total > 0) Progress(kPrepared + done * (100 - kPrepared) / total);
      }),
      weak_.Bind([this](const shared::ErrorPtr& error, const std::string&) { DidSend(error); }));
}

void SendMailFlowRorav::DidSend(const shared::ErrorPtr& error) {
  if (!error) {
    // A composition was begun from the mail that it answers, so the server marks that one itself.
    // After the MIME route it has to be told.
    if (!uploader_) MarkOriginal();
    Progress(100);
    // taken_callback runs on the database thread, and the flow finishes only after it. If the task
    // cannot be posted, the flow still finishes without an error, because the mail is out.
    const bool posted = shared::PostTaskAndReply(
        shared::QX_DB,
        [taken = taken_callback] {
          if (taken) taken();
        },
        weak_.Bind([this] { Finish(nullptr); }));
    if (!posted) Finish(nullptr);
    return;
  }
  if (mail_->meta->IsScheduleDelivery() && error->domain == rorav::kMailErrorDomain &&
      error->code == rorav::kForbidden) {
    // The change is made to a copy, as the error object is shared with others. The new code tells
    // the caller that scheduling was refused, not sending in general.
    auto refused = std::make_shared<shared::Error>(*error);
    refused->code = rorav::kNoScheduledSending;
    return Finish(refused);
  }
  // When the answer is lost, the server may have sent the mail already. Such an error must not
  // reach Fail, whose second Run could send it twice.
  mail::IsAnswerLost(*error) ? FinishSending(error) : Fail(error);
}

// A session that the server has ended has done nothing, and the next call logs in anew.
void SendMailFlowRorav::Fail(const shared::ErrorPtr& error) {
  const bool is_ended = error->domain == rorav::kMailErrorDomain && error->code == rorav::kInvalidSession;
  // The exchange yields false the first time and true afterwards, so Run is repeated once and the
  // next ended session finishes the flow. It is reached only for an ended session, so other errors
  // do not use up the try.
  is_ended && !std::exchange(is_second_try_, true) ? Run() : Finish(error);
}

// The server gives another message id to what was composed there.
void SendMailFlowRorav::FindCopy(std::function<void(bool is_there)> found) {
  if (!IsComposedThere(*mail_)) return SendMailFlow::FindCopy(std::move(found));
  const auto find = [mail = mail_->meta, folder = GetFolderOfCopy().Id] {
    // The search covers only the 30 newest mails of the folder, and only those stored here. If the
    // account's storage is gone, the list stays empty and the answer is that there is no copy.
    constexpr int kNewest = 30;
    std::vector<std::string> copies;
    entity::MailMetas newest;
    storage::MailMetaProvider* const mails = storage::GetMailMetaProvider(mail->account_id);
    if (mails) mails->GetMailsOfMailbox(folder, 0, kNewest, 0, &newest);
    for (const entity::MailMetaPtr& copy : newest) {
      if (IsCopyOf(*copy, *mail)) copies.push_back(copy->RemoteId);
    }
    return copies;
  };
  shared::PostTaskForResult(shared::QX_DB, find, weak_.Bind([=, this](const std::vector<std::string>& copies) {
    // Subject, recipients and date only make a mail a candidate; the files decide. Without
    // candidates the server need not be asked.
    copies.empty() ? found(false) : CompareFiles(copies, found);
  }));
}

// The mail before this one may have the same subject, and its copy was not listed yet.
void SendMailFlowRorav::CompareFiles(const std::vector<std::string>& copies,
                                     const std::function<void(bool is_there)>& found) {
  rorav::Core::GetInstance()->ReadMessages(
      mail_->meta->account_id, copies, weak_.Bind([this, found](const rorav::Messages& messages) {
        // One candidate with the same files is enough. If no message comes back, any_of over
        // nothing is false and the copy counts as not found.
        found(std::ranges::any_of(messages, [this](const auto& message) {
          return storage::HaveSameFiles(mail_->attachments, MakeFilesRorav(message.first, {.data = message.second}));
        }));
      }));
}

// The server knows by itself only what a composition answers.
void SendMailFlowRorav::MarkOriginal() const {
  const auto& original = mail_->meta->RoravReferenceInfo;
  // A scheduled mail has not gone out yet, so its original is not marked as answered. Without a
  // valid server id there is no mail to mark.
  if (!original || !storage::IsValidRemoteId(original->MailId) || mail_->meta->IsScheduleDelivery()) return;
  constexpr int32_t kAnswered = 1, kForwarded = 2;
  rorav::MessageChange change;
  if (original->Type == kAnswered) change.replied = true;
  if (original->Type == kForwarded) change.forwarded = true;
  // Other types of reference set neither flag, and an empty change is not sent.
  if (!change.replied && !change.forwarded) return;
  // The result is dropped: the mail itself has been sent, whatever becomes of the mark.
  rorav::Core::GetInstance()->UpdateMessageInfos(mail_->meta->account_id, {original->MailId}, change,
                                                 [](const shared::ErrorPtr&) {});
}

void SaveDraftFlowRorav::Run() {
  Start();
  Load();
}

// Apart from Run because ListDrafts comes back here: the second load finds copies that the listing
// has just brought, and Start must not run again.
void SaveDraftFlowRorav::Load() {
  const bool posted = shared::PostTaskForResult(
      shared::QX_DB, [account = account_id_, mail = mail_id_] { return LoadDraft(account, mail); },
      weak_.Bind([this](const Draft& draft) { DidLoadDraft(draft); }));
  if (!posted) FinishWith(MakeNoAccountError("qx::SaveDraftFlowRorav"));
}

SaveDraftFlowRorav::Draft SaveDraftFlowRorav::LoadDraft(int64_t account, int64_t mail) {
  storage::AccountStorage* const storage = storage::GetAccountStorage(account);
  Draft draft{.mail = storage::LoadFullMail(storage, mail)};
  entity::MailMetaPtr meta;
  // Read before NoteDraftUpload below, so that it speaks of an earlier upload and not of the one
  // about to begin. RowScope::kAll also finds the draft when it has been hidden or deleted
  // meanwhile.
  draft.may_be_there = storage && storage->property_provider()->HasUploadBegun(mail) &&
                       storage->mailmeta_provider()->GetMailMeta(mail, &meta, storage::RowScope::kAll);
  if (draft.may_be_there) draft.copies = storage::FindDraftCopies(storage, *meta);
  if (!draft.mail) {
    // With an earlier upload on record this is left to DropCopies, which has to remove the copies
    // first.
    if (storage && !draft.may_be_there) NoteHiddenDraft(storage, mail);
    return draft;
  }
  Attachments& files = draft.mail->attachments;
  // The lost files move to the end and the others keep their order: A, B (lost), C becomes A, C,
  // B, and the returned range is B alone. It must be copied before the erase, which makes its
  // iterators invalid.
  const auto lost = std::ranges::stable_partition(
      files, [](const entity::MailAttachmentPtr& file) { return !UploadAttachFlowRorav::IsLost(*file); });
  draft.lost.assign(lost.begin(), lost.end());
  files.erase(lost.begin(), lost.end());
  // Noted after the lost files are out, so the note is made from the mail as it will be uploaded.
  draft.is_noted = storage::NoteDraftUpload(storage, *draft.mail);
  return draft;
}

void SaveDraftFlowRorav::DidLoadDraft(const Draft& loaded) {
  const std::shared_ptr<entity::Mail>& draft = loaded.mail;
  // The copies are not trusted before Drafts has been listed once. The record of the earlier
  // upload is still there on the second load, so without has_listed_ the flow would list forever.
  if (loaded.may_be_there && !has_listed_) return ListDrafts();
  copies_ = loaded.copies;
  // The draft is gone. With no earlier upload there is nothing to clear up, and the flow ends
  // without an error.
  if (!draft) return loaded.may_be_there ? DropCopies() : FinishWith(nullptr);
  // Without the note nothing is uploaded: if the answer were then lost, a later save would not
  // know to look for the copy.
  if (!loaded.is_noted) return FinishWith(shared::MakeDatabaseError(0, "DB", "RORAV save draft failure."));
  lost_ = loaded.lost;
  if (IsComposedThere(*draft)) {
    uploader_ = std::make_unique<UploadAttachFlowRorav>(draft);
    return uploader_->Start({}, [this](const shared::ErrorPtr& error, const std::string& composition) {
      error ? FinishWith(error) : SaveComposition(composition);
    });
  }
  const bool posted = shared::PostTaskForResult(
      shared::QX_FILE, [draft] { return WriteMessage(*draft); },
      weak_.Bind(
          [this, draft](const std::shared_ptr<mail::MessageSource>& message) { DidWriteMessage(*draft, message); }));
  if (!posted) FinishWith(MakeNoAccountError("qx::SaveDraftFlowRorav"));
}

void SaveDraftFlowRorav::ListDrafts() {
  // Set before the listing starts, because its callback leads back to DidLoadDraft, which reads
  // it.
  has_listed_ = true;
  const entity::Mailbox drafts = cache::GetMailboxByType(account_id_, entity::kDrafts);
  ListNewMails(drafts, {}, kAllMails, priority_,
               weak_.Bind([this](const shared::ErrorPtr& error, const entity::MailMetas&, const ListMailResult&) {
                 // A failed listing ends the save. Uploading without knowing of an earlier copy
                 // could leave two versions on the server.
                 error ? FinishWith(error) : Load();
               }));
}

// The user has sent or deleted the draft meanwhile.
void SaveDraftFlowRorav::DropCopies() {
  const auto drop = [account = account_id_, mail = mail_id_, copies = copies_] {
    storage::AccountStorage* const storage = storage::GetAccountStorage(account);
    Stored result;
    result.success = storage && storage->ExecuteInTransaction([&] {
      // The order matters: DeleteCopies clears the upload property, and NoteHiddenDraft may set it
      // again for a hidden draft. The other way round the new note would be lost.
      return DeleteCopies(storage, mail, copies, &result.changes) && NoteHiddenDraft(storage, mail);
    });
    return result;
  };
  const bool posted = shared::PostTaskForResult(shared::QX_DB, drop, weak_.Bind([this](const Stored& stored) {
    // Told to others only once the transaction has succeeded, as the changes collected in a failed
    // one did not take place.
    if (stored.success) PublishMailChanges(account_id_, stored.changes);
    FinishWith(nullptr);
  }));
  if (!posted) FinishWith(MakeNoAccountError("qx::SaveDraftFlowRorav"));
}

void SaveDraftFlowRorav::DidWriteMessage(const entity::Mail& draft,
                                         const std::shared_ptr<mail::MessageSource>& message) {
  if (!message) return FinishWith(shared::MakeLogicError(0, "SaveDraft", "Build mime failed."));
  rorav::ComposeWithMIMEData data;
  data.action = rorav::ComposeAction::kSave;
  data.message = message;
  data.show_one_recipient = draft.meta->ShowOneRcpt;
  rorav::Core::GetInstance()->ComposeWithMIME(
      account_id_, std::move(data), {}, weak_.Bind([this](const shared::ErrorPtr& error, const std::string& new_id) {
        // This route learns no parts, so files that the draft may have, such as those beside a
        // calendar, keep their stored references.
        error ? FinishWith(error) : DidSave(new_id, {});
      }));
}

void SaveDraftFlowRorav::SaveComposition(const std::string& composition) {
  rorav::ComposeData data = DescribeMail(uploader_->mail(), composition);
  data.action = rorav::ComposeAction::kSave;
  // Needed for the id and the parts that the callback reads from the answer.
  data.return_info = true;
  rorav::Core::GetInstance()->Compose(
      account_id_, data,
      weak_.Bind([this](const shared::ErrorPtr& error, const std::shared_ptr<rorav::ComposeData>& saved) {
        if (error) return FinishWith(error);
        Parts parts;
        const auto& attachments = uploader_->mail().attachments;
        // ids() runs parallel to the attachments, so the index joins a local file with its id in
        // the composition. Without an answer no parts are gathered and the new id stays empty.
        for (size_t i = 0; saved && i < attachments.size(); ++i) {
          const auto part = saved->parts.find(uploader_->ids()[i]);
          // A file for which the server named no part is left out, and MoveFiles then leaves its
          // reference alone.
          if (part != saved->parts.end()) parts.emplace_back(attachments[i]->LocalId, part->second);
        }
        DidSave(saved ? saved->draft_id : "", parts);
      }));
}

void SaveDraftFlowRorav::DidSave(const std::string& new_id, const Parts& parts) {
  const std::string id = new_id.empty() ? entity::kIdOnItsWay : new_id;  // else the listing brings it
  const bool posted = shared::PostTaskForResult(
      shared::QX_DB,
      [account = account_id_, mail = mail_id_, id, parts, copies = copies_] {
        return Store(account, mail, id, parts, copies);
      },
      weak_.Bind([this, id](const Stored& stored) { DidStore(id, stored); }));
  if (!posted) FinishWith(MakeNoAccountError("qx::SaveDraftFlowRorav"));
}

// The files of the draft are on the server now: neither a later version nor the mail that is sent takes them there
// again. Only now the old version may go, and the new one, too, when the user has deleted the draft meanwhile.
SaveDraftFlowRorav::Stored SaveDraftFlowRorav::Store(int64_t account, int64_t mail, const std::string& new_id,
                                                     const Parts& parts, const std::vector<int64_t>& copies) {
  storage::AccountStorage* const storage = storage::GetAccountStorage(account);
  entity::MailMetaPtr draft;
  std::vector<int64_t> versions;  // that are to be sent
  // RowScope::kAll because the user may have deleted the draft during the upload; its row is still
  // needed to queue the deletions.
  if (!storage || !storage->mailmeta_provider()->GetMailMeta(mail, &draft, storage::RowScope::kAll) || !draft ||
      !storage->property_provider()->FindMailsByDraft(mail, &versions)) {
    return {};
  }
  // The draft is moved by itself, first. Left in the list, it would be moved a second time with
  // the wrong lookup.
  std::erase(versions, mail);
  const auto move = [&](const entity::MailMeta& meta, const MoveFile& place) {
    // draft still holds the id read before the transaction. If that was "D1", a waiting mail with
    // "D1" gets the new id too, while one with another id keeps its own and only its files are
    // looked at.
    return (meta.RemoteId != draft->RemoteId || storage->mailmeta_provider()->SetRemoteId(meta.LocalId, new_id)) &&
           MoveFiles(storage, meta.LocalId, new_id, place);
  };
  // The waiting mails have files with local ids of their own, so these are matched by their old
  // place. If part 2 of "D1" is now part 3 of "D2", the entry is {"D1", 2} → 3, and each of their
  // files that points to the first is turned to the second.
  std::map<std::pair<std::string, int64_t>, int64_t> moved;  // part of the last version → of this one
  Stored result;
  result.success = storage->ExecuteInTransaction([&] {
    // Must run before the waiting mails are moved, since it fills the map that they are looked up
    // in.
    const bool stored = move(*draft, [&](const entity::RoravMailAttachment& file) {
      const auto part = std::ranges::find(parts, file.LocalId, &Parts::value_type::first);
      if (part == parts.end()) return int64_t{0};
      if (const auto& old = file.RoravReferenceInfo) moved[{old->MailId, old->RemoteOffset}] = part->second;
      return part->second;
    });
    entity::MailMetas to_send;
    const bool is_unwanted = storage::IsLocalRecycleMailbox(storage->account(), draft->Mailbox);
    // Deletions are queued in the same transaction as the new ids, so the old version is not given
    // up unless the new one is recorded. When the server kept the id, old and new are one mail,
    // and nothing is queued for the old.
    return stored && DeleteCopies(storage, mail, copies, &result.changes) &&
           (draft->RemoteId == new_id || QueueDeletion(storage, draft->RemoteId)) &&
           (!is_unwanted || QueueDeletion(storage, new_id)) &&
           storage->mailmeta_provider()->GetMailMetasByIds(versions, &to_send) &&
           std::ranges::all_of(to_send, [&](const entity::MailMetaPtr& copy) {
             return move(*copy, [&](const entity::RoravMailAttachment& file) {
               const auto& old = file.RoravReferenceInfo;
               const auto part = old ? moved.find({old->MailId, old->RemoteOffset}) : moved.end();
               // A file that did not come from the last version, or whose part is unknown, gives 0
               // and stays as it is.
               return part == moved.end() ? 0 : part->second;
             });
           });
  });
  return result;
}

void SaveDraftFlowRorav::DidStore(const std::string& new_id, const Stored& stored) {
  if (!stored.success) return FinishWith(shared::MakeDatabaseError(0, "DB", "RORAV save draft failure."));
  // The cache follows the database, so it takes the new id only after the transaction has
  // succeeded.
  cache::TakeRemoteIds(account_id_, {{.mail_id = mail_id_, .remote_id = new_id}});
  PublishMailChanges(account_id_, stored.changes);
  const entity::Mailbox drafts = cache::GetMailboxByType(account_id_, entity::kDrafts);
  // Brings the new version into the list. Nobody waits for this: the callback is empty, and the
  // save is finished whether or not the listing works.
  if (!drafts.Id.empty()) ListNewMails(drafts, {}, kAllMails, 2, {});
  FinishWith(nullptr);
}

}  // namespace qx
